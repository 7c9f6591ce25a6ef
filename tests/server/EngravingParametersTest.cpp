#include "containers/text/SDataIO.h"
#include "server/ruz/FLEngrPrm.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

namespace {

// Of a file with the record VALUES alone.
FLEngraveParams parsed(const std::string& fields, std::string* message = nullptr) {
    std::ofstream("params") << "VALUES = {\n" << fields << "};\n";
    FLEngraveParams params;
    params.RotationSpeed = 1; // what the record lacks gets its default
    const SIdPoolId values = SIdPool_EnterId("VALUES");
    std::string problem;
    EXPECT_TRUE(SDataIO_Load(
        "params",
        [&](SIdPoolId field) { field == values ? FLEngrPrm_Parse(params) : SDataIO_UnknownAttribute(field); },
        problem))
        << problem;
    if (message) *message = problem;
    return params;
}

std::string generated(const FLEngraveParams& params) {
    EXPECT_TRUE(SDataIO_Save("written", [&] { FLEngrPrm_Generate(SIdPool_EnterId("VALUES"), params); }));
    std::ifstream file("written");
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string fieldsOf(const std::string& record) { // without the first and the last line
    const std::size_t begin = record.find("{\n") + 2;
    return record.substr(begin, record.rfind('}') - begin);
}

} // namespace

TEST(EngravingParameters, AreKeptAsText) {
    FLEngrPrm_Body();
    const std::string defaults = generated({});
    EXPECT_EQ(defaults.find("SURFACESPEED"), std::string::npos);
    EXPECT_EQ(generated(parsed("")), defaults);

    FLEngraveParams params;
    params.RotationSpeed = 300;
    params.SurfaceSpeed = 12.5;
    params.ReturnMode = FLReturnMode::ToStart;
    params.AdvanceMode = FLAdvanceMode::Block;
    params.TrackRepeat = 3;
    params.MultiChannel = 200;
    params.NotInverse = false;
    params.RandomizeHelixComp = true;
    const std::string text = generated(params);
    EXPECT_NE(text, defaults);
    EXPECT_EQ(generated(parsed(fieldsOf(text))), text);

    EXPECT_EQ(parsed("RETURNMODE = 7;\n").ReturnMode, FLReturnMode::ToOrigin);
    EXPECT_EQ(parsed("ADVANCEMODE = 2;\n").AdvanceMode, FLAdvanceMode::Helix);
    EXPECT_FALSE(parsed("INVERS = false;\n").NotInverse);
    EXPECT_EQ(parsed("MULTICHANNEL = 258;\n").MultiChannel, 2);
    std::string message;
    EXPECT_EQ(parsed("LASERS = 258;\nTRACKREPEAT = -2;\n", &message).TrackRepeat, -2);
    EXPECT_NE(message.find("LASERS"), std::string::npos) << message;
}
