#include "production/FLDefault.h"

#include "base/files/DirAcces.h"
#include "containers/text/FollowedFile.h"
#include "containers/text/SDataIOFields.h"

namespace {

// Of the elements that are marked as the standard, the one with the greatest name counts, and of those of
// one name the first.
template <class Values> struct Element {
    bool isStandard = false;
    Text<127> name;
    Values values{};
};

struct Store {
    Element<FLEngraveParams> engraveParams;
    Element<Text<1023>> laserGradation;
};

constinit Lasting<FollowedFile<Store>> store;

template <class Values, class... How>
void ReadElement(SDataIOFields& file, std::string_view key, Element<Values>& standard, How... how) {
    Element<Values> element;
    const auto fields = [&](SDataIOFields& io) {
        io("NAME", element.name);
        io("ISSTANDARD", element.isStandard);
        io("VALUES", element.values, how...);
    };
    if (file.old(key, fields) && element.isStandard &&
        (!standard.isStandard || element.name.view() > standard.name.view()))
        standard = element;
}

void Fields(SDataIOFields& io, Store& store) {
    ReadElement(io, "GRAVUREPARAMETERS", store.engraveParams, FLEngrPrm_Parse, FLEngrPrm_Generate);
    ReadElement(io, "LASERPOWERGRADATION", store.laserGradation,
                [](SDataIOFields& values, Text<1023>& file) { values("FILE", file); });
}

// FALSE when the file can't be read. It is tried again with the next question.
bool FollowFile() {
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.conf");
    return store->Follow(path, [&](Store& fresh) {
        const auto list = [&](SDataIOFields& io) { Fields(io, fresh); };
        std::string message;
        return !FileStamp::Of(path).exists() || SDataIO_LoadFields(path, list, message);
    });
}

} // namespace

void FLDefault_LoadEngraveParams(FLEngraveParams& params) {
    FLEngrPrm_Init(params);
    if (FollowFile() && store->content().engraveParams.isStandard)
        params = store->content().engraveParams.values;
}

void FLDefault_LoadLaserGradation(TextOut file) {
    file.set("");
    if (FollowFile()) file.set(store->content().laserGradation.values);
}
