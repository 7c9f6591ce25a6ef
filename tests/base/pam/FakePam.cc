// A password library for tests: accepts "pam-" and the user's name. It owns and frees the answers.
#include <cstdlib>
#include <cstring>
#include <string>

struct Message {
    int style;
    const char* text;
};
struct Response {
    char* text;
    int code;
};
struct Conversation {
    int (*procedure)(int, const Message**, Response**, void*);
    void* data;
};

static Conversation conversation;
static char user[100];

extern "C" int pam_start(const char* service, const char*, const Conversation* given, void** handle) {
    conversation = *given;
    *handle = user;
    return std::strcmp(service, "passwd") == 0 ? 0 : 4;
}

extern "C" int pam_set_item(void*, int item, const void* value) {
    if (item == 5) conversation = *static_cast<const Conversation*>(value);
    if (item == 2) std::strncpy(user, static_cast<const char*>(value), sizeof user - 1);
    return 0;
}

extern "C" int pam_authenticate(void*, int flags) {
    const Message info = {4, "Welcome"}, prompt = {1, "Password: "};
    const Message* messages[] = {&info, &prompt};
    Response* responses = nullptr;
    if (flags != 0x8000 || conversation.procedure(2, messages, &responses, conversation.data) != 0) return 19;
    const bool right = !responses[0].text && responses[1].text == std::string("pam-") + user;
    std::free(responses[1].text);
    std::free(responses);
    return right ? 0 : 7;
}
