#include "production/machines/SEngFreq.h"

#include "base/messages/Messages.h"
#include "engravers/EngraverFiles.h"
#include "engravers/mdc/SMDClgrd.h"
#include "production/machines/Laserstar.h"

#include <algorithm>

namespace {

constexpr std::int32_t areaPixels = 8; // along each side of a test area

struct SEngFreqConfig {
    bool fastOnMasterScreen60 = true;
    double maxRotationSpeed = 21;
    std::int32_t powerThreshold = 180;
    double areaWidth = 100;
    double areaHeight = 100;

    SEngFreqConfig() {
        Laserstar_Load("Laserstar-Frequency.cfg", [&](SDataIOFields& io) {
            io("FREQUENCY_70_ON_MASTERSCREEN_60", fastOnMasterScreen60);
            io("MAX_ROTATIONSPEED", maxRotationSpeed);
            if (double power = 0; io("POWERTHRESHOLD", power))
                powerThreshold = EngraverFiles_Whole(power + 0.5);
            if (double size = 0; io("AREAWIDTH", size) && size > 0) areaWidth = size;
            if (double size = 0; io("AREAHEIGHT", size) && size > 0) areaHeight = size;
        });
    }
};
constinit Lasting<SEngFreqConfig> config;

using PowerTable = std::array<std::int32_t, 256>; // by the pixel's value

bool LoadGradation(std::string_view path, PowerTable& powers) {
    const std::optional<SMDClgrd> gradation = SMDClgrd_Load(path);
    if (!gradation || SMDClgrd_error != lgrdNone) return false;
    const Owned<SRGrada> curve = SMDClgrd_CvtLGrdSRGrada(*gradation, SMDClgrdCurve::Tone);
    for (std::size_t value = 0; value < powers.size(); ++value) {
        double x = (100 - static_cast<double>(value) / 2.55) / 100, y = SRGrada_Value(curve, x);
        SRGrada_Transform(curve, x, y);
        powers[value] = EngraverFiles_Whole(y + 0.5);
    }
    return true;
}

// The sums of the last eight rows, column by column.
class Window {
public:
    using Row = std::vector<std::int32_t>;

    explicit Window(std::size_t columns) : sums_(columns) { rows_.fill(Row(columns)); }

    bool Reaches(const Row& powers, std::int64_t limit) { // with this row as its newest
        Row& oldest = rows_[count_++ % rows_.size()];
        std::int64_t sum = 0;
        bool reached = false;
        for (std::size_t x = 0; x < sums_.size(); ++x) {
            sums_[x] += std::int64_t{powers[x]} - std::exchange(oldest[x], powers[x]);
            sum += sums_[x] - (x >= areaPixels ? sums_[x - areaPixels] : 0);
            reached = reached || (x + 1 >= areaPixels && sum >= limit);
        }
        return reached && count_ >= areaPixels;
    }

private:
    std::array<Row, areaPixels> rows_;
    std::vector<std::int64_t> sums_;
    std::size_t count_ = 0;
};

bool HasDarkArea(bool seamless, std::string_view gradation, SEngFreqInput createInput, double width,
                 double height) {
    const ErrorLevel level;
    PowerTable table{};
    if (!LoadGradation(gradation, table)) return true;
    if (table[0] < config->powerThreshold) return false;

    const auto pixels = [](double size, double area) {
        return std::max(EngraverFiles_Whole(areaPixels * size / (10 * area) + 0.5), areaPixels);
    };
    const Owned<VFilter> filter =
        createInput(pixels(width, config->areaWidth), pixels(height, config->areaHeight));
    if (!VBasis_Allocate(filter)) return true;

    const std::int64_t limit = std::int64_t{config->powerThreshold} * areaPixels * areaPixels;
    Window::Row powers(static_cast<std::size_t>(filter->width()));
    Window window(powers.size());
    std::vector<Window::Row> firstRows; // they follow the last one, around the cylinder
    Owned<SScan> scan;
    for (std::int32_t y = 0; y < filter->height(); ++y) {
        if (!VBasis_GetScan(*filter, scan)) return true;
        for (std::size_t x = 0; x < powers.size(); ++x) powers[x] = table[scan->channels[0][x]];
        if (window.Reaches(powers, limit)) return true;
        if (seamless && y < areaPixels - 1) firstRows.push_back(powers);
    }
    return std::ranges::any_of(firstRows, [&](const Window::Row& row) { return window.Reaches(row, limit); });
}

} // namespace

void SEngFreq_Init() {
    *config;
}

SMDClayFrequency SEngFreq_GetLaserFrequency(bool seamless, SEngFreqInput createInput, double width,
                                            double height, const SMstScrScreen& screen,
                                            const SMDClayParams& params) {
    using enum SMDClayFrequency;
    SEngFreq_Init();
    const bool plain = screen.screenType == 0;
    if (screen.angleType == SMstScrAngleType::Deg60 ? plain || !config->fastOnMasterScreen60
                                                    : plain && screen.frequency <= 90)
        return KHz35;
    std::int32_t columns = 0, rows = 0;
    SMstScr_GetInputSize(columns, rows, screen, width, height);
    const double shots = screen.angleType == SMstScrAngleType::Deg90 ? rows : rows * 0.5; // in one rotation
    if (shots <= 0 || 70000 / shots >= config->maxRotationSpeed) return KHz35;
    return plain && HasDarkArea(seamless, params.gradation, createInput, width, height) ? KHz35 : KHz70;
}
