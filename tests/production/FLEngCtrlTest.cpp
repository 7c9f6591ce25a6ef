#include "production/machines/FLEngCtrl.h"

#include "production/Layouts.h"

using namespace site;

namespace {

std::string DataFile() {
    return FLEngCls_GetDataFilename(FLEngCls_DefaultClassID(), "AB12_Z1", 1);
}

bool WriteControlFile(LDpages& page, std::optional<FLError>& error) {
    return FLEngCtrl_WriteControlFile(page, FLDpages_GetAddInfo(&page), FLEngCtrlKind::Plain, DataFile(),
                                      SEngCtrlChecksumMode::None, error);
}

} // namespace

TEST(FLEngCtrl, TellsWhatTheMarginsLeaveOfTheScaledSize) {
    ConfigureClass("mdc_rti");
    MakeOrder();
    const struct {
        FLScaleValues scale;
        double width, height; // mm; the one-up has 20 x 10 cm, and the cylinder is 60 around
    } cases[] = {{{1, 1}, 160, 80}, {{1.5, 1.5}, 260, 130}, {{1, 1, FLAutoYScale::ToCylinder, 5}, 160, 580}};
    const auto value = [](const std::string& elo, const std::string& key) {
        const std::size_t at = elo.find("\n" + key + " ");
        return at == npos ? 0 : std::stod(elo.substr(at + key.size() + 2));
    };
    for (const auto& c : cases) {
        Owned<LDpages> page = NewCylinder();
        FLAddInf* info = FLDpages_GetAddInfo(page);
        const FLGraSep separation = Place(page, 0, {}, {0, 0}, c.scale);
        FLAddInf_SetCropValues(info, separation, {20, 10, 2, 2, 1, 1});
        for (const bool again : {false, true}) {
            if (again) FLDpages_Reimport(*page, info, Unexpected);
            std::optional<FLError> error;
            ASSERT_TRUE(WriteControlFile(*page, error));
            const std::string elo = ReadFile(FLEngCtrl_LoadLocalEloFilename(DataFile()));
            EXPECT_NEAR(value(elo, "width"), c.width, 1e-6);
            EXPECT_NEAR(value(elo, "height"), c.height, 1e-6);
        }
    }
}
