#include "production/machines/SMstDflt.h"

#include "base/Near.h"
#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/messages/Debug.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "production/machines/Laserstar.h"

#include <algorithm>
#include <map>

namespace {

constexpr std::string_view fileName = "Laserstar-Elongation.cfg";

struct Entry {
    double ruling = 0;
    double elongation = 0;
};
using List = std::vector<Entry>; // by ruling

struct Table {
    bool special = false; // for the screen types from 1 on
    double kHz = 0;
    Text<5119> rulings, elongations;
};

void TableFields(SDataIOFields& io, Table& table) {
    io("MASTERSCREEN", table.special);
    io("ENGRAVINGFREQUENCY", table.kHz);
    io("SCREEN", table.rulings);
    io("ELONGATION", table.elongations);
}

bool ToReal(std::string_view word, double& value) {
    return BConvert_StrToReal(word, value);
}

List CreateList(const Table& table, std::size_t number) {
    const auto faulty = [&](std::string_view message, std::string_view word) {
        std::string line = SPrintf_Format("%s (TABLE #%d): %s", fileName, number, message);
        if (!word.empty()) line += SPrintf_Format(" (%s)", word);
        if (Debug_debug) BOutIn_WriteStringLn(BFileIO_StdErr(), line);
        return List{};
    };
    List list;
    std::string_view rulings = table.rulings, elongations = table.elongations;
    for (std::string_view ruling; !(ruling = StringOp_NextWord(rulings)).empty();) {
        const std::string_view elongation = StringOp_NextWord(elongations);
        Entry entry;
        if (elongation.empty()) return faulty("More screen than elongation values", "");
        if (!ToReal(ruling, entry.ruling)) return faulty("Illegal screen value", ruling);
        if (elongation != "-" && !ToReal(elongation, entry.elongation))
            return faulty("Illegal elongation value", elongation);
        list.insert(std::ranges::upper_bound(list, entry.ruling, {}, &Entry::ruling), entry);
    }
    if (!StringOp_NextWord(elongations).empty()) return faulty("More elongation than screen values", "");
    return list;
}

struct Elongations {
    std::map<std::pair<SMDClayFrequency, bool>, List> lists;

    Elongations() {
        std::vector<Table> tables;
        Laserstar_Load(fileName, [&](SDataIOFields& io) {
            if (Table table; io.old("TABLE", table, TableFields)) tables.push_back(table);
        });
        for (std::size_t i = 0; i < tables.size(); ++i) {
            const SMDClayFrequency frequency = SMDClay_RealToFrequency(tables[i].kHz);
            if (frequency != SMDClayFrequency::None)
                lists[{frequency, tables[i].special}] = CreateList(tables[i], i + 1);
        }
    }
};
constinit Lasting<Elongations> elongations;

} // namespace

void SMstDflt_Init() {
    *elongations;
}

bool SMstDflt_GetElongation(SMDClayFrequency frequency, double& elongation, const SMstScrScreen& screen) {
    elongation = 0;
    const List& list = elongations->lists[{frequency, screen.screenType != 0}];
    const double ruling = screen.frequency;
    for (auto entry = list.begin(); entry != list.end(); ++entry) {
        if (Near(entry->ruling, ruling, 1e-8)) {
            elongation = entry->elongation;
            return true;
        }
        const auto next = std::next(entry);
        if (next == list.end() || next->ruling <= ruling || next->ruling == entry->ruling) continue;
        elongation = std::lerp(entry->elongation, next->elongation,
                               (ruling - entry->ruling) / (next->ruling - entry->ruling));
        return true;
    }
    return false;
}
