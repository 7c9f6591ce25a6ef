#include "production/FLDefault.h"

#include "base/files/DirAcces.h"
#include "containers/text/SDataIO.h"

namespace {

// Of the elements that are marked as the standard, the one with the greatest name counts, and of those of
// one name the first.
template <class Values> struct Element {
    bool isStandard = false;
    Text<127> name;
    Values values{};
};

struct Store {
    std::int64_t time = -1; // of the file's last change; -1: there is none
    Element<FLEngraveParams> engraveParams;
    Element<Text<1023>> laserGradation;
};

constinit Lasting<Store> store;

// Entered when they are needed first, so that no order of the modules' start can make a file look empty.
struct Names {
    SIdPoolId gravureParameters = SIdPool_EnterId("GRAVUREPARAMETERS");
    SIdPoolId laserPowerGradation = SIdPool_EnterId("LASERPOWERGRADATION");
    SIdPoolId name = SIdPool_EnterId("NAME");
    SIdPoolId isStandard = SIdPool_EnterId("ISSTANDARD");
    SIdPoolId values = SIdPool_EnterId("VALUES");
    SIdPoolId file = SIdPool_EnterId("FILE");
};

constinit Lasting<Names> names;

template <class Values> void ReadElement(Element<Values>& standard, void (*readValues)(Values&)) {
    Element<Values> element;
    SDataIO_ReadSub([&](SIdPoolId field) {
        if (field == names->name) {
            SDataIO_ReadStr(element.name);
        } else if (field == names->isStandard) {
            SDataIO_ReadBool(element.isStandard);
        } else if (field == names->values) {
            readValues(element.values);
        } else {
            SDataIO_UnknownAttribute(field);
        }
    });
    if (element.isStandard && (!standard.isStandard || element.name.view() > standard.name.view()))
        standard = element;
}

void ReadLaserGradation(Text<1023>& file) {
    SDataIO_ReadSub([&](SIdPoolId field) {
        if (field == names->file) {
            SDataIO_ReadStr(file);
        } else {
            SDataIO_UnknownAttribute(field);
        }
    });
}

// FALSE when the file can't be read. It is tried again with the next question.
bool FollowFile() {
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.conf");
    Store loaded;
    loaded.time = DirAcces_LastModified(path);
    if (loaded.time == store->time) return true;
    FLEngrPrm_InitIds();
    const auto readField = [&](SIdPoolId field) {
        if (field == names->gravureParameters) {
            ReadElement(loaded.engraveParams, FLEngrPrm_Parse);
        } else if (field == names->laserPowerGradation) {
            ReadElement(loaded.laserGradation, ReadLaserGradation);
        } else {
            SDataIO_UnknownAttribute(field);
        }
    };
    if (std::string message; loaded.time >= 0 && !SDataIO_Load(path, readField, message)) return false;
    *store = loaded;
    return true;
}

} // namespace

void FLDefault_LoadEngraveParams(FLEngraveParams& params) {
    FLEngrPrm_Init(params);
    if (FollowFile() && store->engraveParams.isStandard) params = store->engraveParams.values;
}

void FLDefault_LoadLaserGradation(TextOut file) {
    file.set("");
    if (FollowFile()) file.set(store->laserGradation.values);
}
