#include "base/files/DirAcces.h"

namespace {

std::string_view WithoutEndingSlashes(std::string_view path) {
    return path.substr(0, path.find_last_not_of('/') + 1);
}

} // namespace

std::string DirAcces_IncludePath(std::string_view directory, std::string_view name) {
    if (directory.empty()) return std::string(name);
    std::string path(WithoutEndingSlashes(directory));
    if (name.empty()) return path.empty() ? "/" : path;
    if (!name.starts_with('/')) path += '/';
    return path.append(name);
}

void DirAcces_ExcludePath(std::string_view path, std::string& directory, std::string& name) {
    const std::size_t slash = path.rfind('/');
    std::string head, tail;
    if (slash == npos) {
        tail = path;
    } else {
        tail = path.substr(slash + 1);
        head = WithoutEndingSlashes(path.substr(0, slash));
        if (head.empty()) head = "/";
    }
    directory = std::move(head);
    name = std::move(tail);
}

std::string_view DirAcces_GetPathHead(std::string_view path) {
    return path.starts_with('/') ? path.substr(0, 1) : path.substr(0, path.find('/'));
}

std::string_view DirAcces_CutPathHead(std::string_view& path) {
    const std::string_view head = DirAcces_GetPathHead(path);
    path.remove_prefix(std::min(path.find_first_not_of('/', head.size()), path.size()));
    return head;
}

void DirAcces_ReplacePathHead(std::string& path, std::string_view oldHead, std::string_view newHead) {
    oldHead = WithoutEndingSlashes(oldHead);
    if (oldHead.empty() || !DirAcces_PathStartsWith(path, oldHead)) return;
    path = std::string(newHead).append(path, oldHead.size());
}

bool DirAcces_PathStartsWith(std::string_view path, std::string_view prefix) {
    if (!path.starts_with(prefix)) return false;
    return path.size() == prefix.size() || path[prefix.size()] == '/' || prefix.ends_with('/');
}

void DirAcces_ExcludeCommonPathPrefix(std::string_view a, std::string_view b, std::string& prefix,
                                      std::string& restOfA, std::string& restOfB) {
    std::string common = "/";
    if (a.starts_with('/') && b.starts_with('/')) {
        DirAcces_CutPathHead(a);
        DirAcces_CutPathHead(b);
        while (!a.empty() && DirAcces_GetPathHead(a) == DirAcces_GetPathHead(b)) {
            common = DirAcces_IncludePath(common, DirAcces_CutPathHead(a));
            DirAcces_CutPathHead(b);
        }
    }
    std::string ownA(a), ownB(b); // the results may be the operands
    prefix = std::move(common);
    restOfA = std::move(ownA);
    restOfB = std::move(ownB);
}
