#include "containers/text/Scanner.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/SMacros.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

// The symbols of a file: codes, with the values of texts, numbers and names.
std::string symbols(const std::string& name, std::size_t most = 1000) {
    const FileIO_Guard file(FileIO_Open(name, FileAccessMode::Read));
    Scanner_SetInput(file);
    std::ostringstream list;
    for (std::size_t i = 0; i < most; ++i) {
        Scanner_GetSym();
        if (Scanner_currSym == ScannerSymbol::End) break;
        std::string ident;
        SIdPool_GetId(Scanner_currIdent, ident);
        if (i > 0) list << ' ';
        switch (Scanner_currSym) {
        case ScannerSymbol::String:
            list << '"' << Scanner_currString.view() << '"';
            break;
        case ScannerSymbol::Number:
            list << Scanner_currNumber;
            break;
        case ScannerSymbol::KeyWord:
            list << '*';
            [[fallthrough]];
        case ScannerSymbol::Ident:
            list << ident;
            break;
        default:
            list << ':' << static_cast<int>(Scanner_currSym);
        }
    }
    return list.str();
}

std::string symbolsOf(std::string_view text) {
    WriteFile("text", text);
    return symbols("text");
}

std::string reports;
void collect(std::string_view report) {
    reports += report;
}

} // namespace

TEST(Scanner, ReadsSymbols) {
    struct Case {
        std::string_view text, symbols;
    };
    const Case cases[] = {
        {"a<>b c:=1 |x", "a :8 b c :37 1 :34 x"},
        {"1..5 .. 5", "1 :19 5 :42 5"},
        {"2E 1e400 007 1.25e-2 1e+2", "2 1e+300 7 0.0125 100"},
        {"_x x_1 BEGIN END beginEND", ":32 x x_1 :54 :55 beginEND"},
        {"a (*b(*c*)d*)e ( * f(", "a e :13 :15 f :13"},
        {"'it\"s' \"a\\\"b\\\\c\\d  (*e*)\"", "\"it\"s\" \"a\"b\\c\\d  (*e*)\""},
        {"\xE4\xDFx \x01`\x7F", "\xE4\xDFx :4 :4 :4"},
        {"<< >> >< ++ -- ** <| |> |< >| => <- -> <= >=",
         ":43 :44 :45 :46 :47 :48 :49 :50 :51 :52 :53 :38 :39 :40 :41"},
    };
    for (const Case& wanted : cases) EXPECT_EQ(symbolsOf(wanted.text), wanted.symbols) << wanted.text;

    const std::uint32_t word = Scanner_KeyWord("word");
    EXPECT_EQ(Scanner_KeyWord("other"), word + 1);
    EXPECT_EQ(Scanner_KeyWord("word"), word);
    EXPECT_EQ(symbolsOf("word Word"), "*word Word");
    symbolsOf("123456789012345678901234567890");
    EXPECT_EQ(static_cast<std::uint64_t>(Scanner_currNumber64), 14083847773837265618u);
    EXPECT_TRUE(Scanner_currNumber64Valid);
}

TEST(Scanner, ReadsLongTextsAcrossItsBuffer) {
    const std::string longText = std::string(4090, 'x') + "  (* no comment *) ; " + std::string(900, 'y');
    std::string source;
    for (int i = 0; i < 20; ++i)
        source +=
            "\"" + longText + "\"" + std::string(static_cast<std::size_t>(i) * 37, ' ') + "name (* c *)\n";
    WriteFile("long", source);
    const FileIO_Guard file(FileIO_Open("long", FileAccessMode::Read));
    for (const std::uint32_t echo : {0u, 7u}) { // without and with the echo
        FileIO_Seek(file, SeekOrigin::Start, 0);
        SMacros_EchoMode(echo);
        Scanner_LongStrings(true);
        Scanner_SetInput(file);
        for (int i = 0; i < 20; ++i) {
            Scanner_GetSym();
            ASSERT_EQ(Scanner_currLSTR.view(), longText);
            Scanner_GetSym();
            ASSERT_EQ(Scanner_currSym, ScannerSymbol::Ident);
        }
        Scanner_GetSym();
        EXPECT_EQ(Scanner_currSym, ScannerSymbol::End);
    }
}

TEST(Scanner, ExpandsIncludesAndMacrosLikeAHand) {
    SMacros_EchoMode(7);
    std::filesystem::create_directories("lib/deep");
    DirAcces_PutEnvVar("SDLLIB", (std::filesystem::current_path() / "lib").string());
    DirAcces_PutEnvVar("PART", "deep");
    WriteFile("lib/outer", "outer1 INCLUDE \"$PART/inner\" (* again *) outer2 (* the end *)");
    WriteFile("lib/deep/inner", "inner1\n(* only\n(* nested *) *) point(\"in\", 'side') inner2");
    WriteFile("main", "MACRO point (name, value) ;\n"
                      "  %name% = \"%value%  (* text *)\" ; twice (* no text *) END MACRO\n"
                      "MACRO twice; 2 2 END MACRO\n"
                      "a INCLUDE \"outer\"   (* a comment on its line *)   b INCLUDE \"outer\"c\n"
                      "point( \"x\" , \"%name%\" )d\n"
                      "MACRO fetch; before INCLUDE \"deep/inner\" behind END MACRO fetch e");
    const std::string inner = "inner1 in :24 \"side  (* text *)\" :22 2 2 inner2 ";
    const std::string outer = "outer1 " + inner + "outer2 ";
    EXPECT_EQ(symbols("main"), "a " + outer + "b " + outer + "c x :24 \"%name%  (* text *)\" :22 2 2 d " +
                                   "before " + inner + "behind e");
    EXPECT_EQ(SEchoBuf_errorCount, 0u);

    // Left in the middle of an include and a macro: the next input starts clean, and knows the macro.
    EXPECT_EQ(symbols("main", 4), "a outer1 inner1 in");
    EXPECT_EQ(symbolsOf("f twice"), "f 2 2");
    EXPECT_EQ(symbolsOf("\"text"), "\"text\"");
    EXPECT_EQ(symbolsOf("g (* *) h"), "g h");
}

TEST(Scanner, ReportsWhatIsWrongAndGoesOn) {
    struct Case {
        std::string_view text, symbols, message;
    };
    const std::string large = "MACRO big; " + std::string(9000, 'x') + " END MACRO a";
    const Case cases[] = {
        {"MACRO 5 a", "5 a", "A name must follow MACRO"},
        {"INCLUDE a", "a", "A text with the file's name must follow INCLUDE"},
        {"INCLUDE \"missing\" a", "a", "The file to include wasn't found"},
        {"INCLUDE \"$LOOP\" a", "a", "The file to include wasn't found"},
        {"INCLUDE \"again\" a", "a a a a a a a a a a a a a a a a a", "Too many files include each other"},
        {"INCLUDE \"tail\" a", "", "Too many files include each other"},
        {"a \"b", "a \"b\"", "The text isn't closed before the end"},
        {"a (* (* *)", "a", "The comment isn't closed before the end"},
        {"MACRO self; self END MACRO self a", "self a", "Too many macros call each other"},
        {"MACRO one(p); %p% END MACRO one a", "one a", "The macro is called without its arguments"},
        {"MACRO one(p); %p% END MACRO one(\"p\" a", "one a",
         "')' is missing behind the arguments of the macro"},
        {"MACRO new; MACRO new; END MACRO END MACRO new a", "",
         "The macro can't be declared while it is called"},
        {large, "", "The macro is too long, or END MACRO is missing"},
        {"MACRO old a END MACRO b", "b", "';' is missing behind the head of the macro"},
    };
    DirAcces_PutEnvVar("LOOP", "$LOOP");
    WriteFile("again", "INCLUDE \"again\" a");
    WriteFile("tail", "INCLUDE \"tail\""); // is left before it is included again
    SMacros_EchoMode(7);
    SEchoBuf_MessageOnError(true);
    SEchoBuf_DefineErrorHandler(collect);
    for (const Case& wrong : cases) {
        reports.clear();
        const std::string found = symbolsOf(wrong.text);
        if (!wrong.symbols.empty()) EXPECT_EQ(found, wrong.symbols) << wrong.text;
        EXPECT_GT(SEchoBuf_errorCount, 0u);
        EXPECT_NE(reports.find(wrong.message), std::string::npos) << reports;
    }
}

TEST(Scanner, EndsCallsThatDoubleWithoutEnd) {
    std::string text = "MACRO m0; a a END MACRO";
    for (int i = 1; i < 60; ++i) {
        const std::string inner = " m" + std::to_string(i - 1);
        text += " MACRO m" + std::to_string(i) + ";" + inner + inner + " END MACRO";
    }
    WriteFile("doubling", text + " m59");
    const FileIO_Guard file(FileIO_Open("doubling", FileAccessMode::Read));
    Scanner_EchoMode(0);
    Scanner_SetInput(file);
    do {
        Scanner_GetSym();
    } while (Scanner_currSym != ScannerSymbol::End);
    EXPECT_GT(SEchoBuf_errorCount, 0u);
}

TEST(Scanner, TurnsAccentsIntoLetters) {
    SMacros_SetTexUmlauts(true);
    EXPECT_EQ(symbolsOf("\\\"a\\^O \"\\'e\\q\\'x\\<<\\~n\""), "\xE4\xD4 \"\xE9\\q\\'x\xAB\xF1\"");
    SMacros_SetTexUmlauts(false);
    EXPECT_EQ(symbolsOf("\\ a"), ":29 a");
}

TEST(SEchoBuf, ShowsTheSourceAndThePlace) {
    SMacros_EchoMode(7);
    SEchoBuf_MessageOnError(true);
    SEchoBuf_DefineErrorHandler(collect);
    SEchoBuf_EditorSupport(true, "job.txt");
    WriteFile("text", "first\nsecond wrong");
    const FileIO_Guard file(FileIO_Open("text", FileAccessMode::Read));
    Scanner_SetInput(file);
    for (int i = 0; i < 3; ++i) Scanner_GetSym();
    SEchoBuf_Error("Scanner", 2);
    EXPECT_EQ(reports, "first\nsecond wrong\n       ^ *** \n  2 : A name must follow MACRO !");

    std::ostringstream forEditor;
    forEditor << std::ifstream("syntax.err").rdbuf();
    EXPECT_EQ(forEditor.str(), "job.txt\n2\n" + reports);

    reports.clear();
    SEchoBuf_ExtendedError("Nowhere", 99, "text", 12);
    EXPECT_EQ(reports, "\n^ *** \n  2 : unknown Syntax Error (no message text availabel, Nowhere, 99) !");
    for (int i = 0; i < 600; ++i) SEchoBuf_PutChar(static_cast<char>('a' + i % 26));
    reports.clear();
    SEchoBuf_Error("Scanner", 3);
    EXPECT_EQ(reports.find('\n'), 513u);
    reports.clear();
    SEchoBuf_Error("Scanner", 3); // the fourth is only counted
    EXPECT_EQ(reports, "");
    EXPECT_EQ(SEchoBuf_errorCount, 4u);
}
