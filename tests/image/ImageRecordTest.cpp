#include "image/SImage.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <gtest/gtest.h>

#include <map>

TEST(SImage, TakesItsResolutionFromTheOptions) {
    SImage_SetLineRes(50, 60);
    const struct {
        const char* options;
        double x, y;
    } cases[] = {{"", 50, 60},       {"", 120, 120},   {"80", 80, 80},           {"80 0", 80, 80},
                 {":C=1", 120, 120}, {"60/2", 60, 60}, {"r70.5x90:1", 70.5, 90}, {"0 70", 120, 120}};
    for (const auto& [options, x, y] : cases) {
        const auto image = SImage_NewRecord(options);
        EXPECT_EQ(image->linesCMx, x) << options;
        EXPECT_EQ(image->linesCMy, y) << options;
    }
}

TEST(SImage, RefusesWhatItsDriverDoesNotServe) {
    auto image = SImage_NewRecord("");
    image->channels = 4;
    image->sequence = SImageScanOrder::TopBottom;
    ErrorLevel level;
    image->readScan(*image, nullptr);
    EXPECT_EQ(SImage_imgError, imgNotSupported);
    std::size_t colours = 0, channels = 0;
    SImageLUT lut;
    image->getLUT(*image, colours, channels, lut);
    EXPECT_EQ(SImage_imgError, imgNoLUT);
    SImage_SelectChannels(image, {1});
    EXPECT_EQ(SImage_imgError, imgNotSupported);
    EXPECT_TRUE(image->selectedChannels.empty());

    image->channelSelectable = true;
    SImage_SelectChannels(image, SScan_maxChannelSet);
    EXPECT_EQ(SImage_imgError, imgNone);
    EXPECT_EQ(image->selectedChannels, (ChannelSet{0, 1, 2, 3}));

    image->readScan = [](SImage&, SScan*) {};
    EXPECT_TRUE(SImage_SequencePossible(image, SImageScanOrder::TopBottom));
    EXPECT_FALSE(SImage_SequencePossible(image, SImageScanOrder::BottomTop));
    EXPECT_FALSE(SImage_SequencePossible(image, SImageScanOrder::Random));
    EXPECT_FALSE(SImage_SequencePossible(image, SImageScanOrder::SuperRandom));
    image->access = SImageAccess::Update;
    EXPECT_FALSE(SImage_SequencePossible(image, SImageScanOrder::TopBottom));
}

TEST(SImage, KeepsTheOutputIntentAsATag) {
    static std::map<std::string, std::string, std::less<>> tags;
    auto image = SImage_NewRecord("");
    SImage_SetOutputIntent(*image, "nowhere");
    std::string text = "old";
    image->getOutputIntent(*image, text);
    EXPECT_EQ(text, "");
    image->putTag = [](SImage&, std::string_view name, BytesIn data) {
        tags[std::string(name)].assign(reinterpret_cast<const char*>(data.data()), data.size());
    };
    image->getTag = [](SImage&, std::string_view name, std::string& data) {
        const auto tag = tags.find(name);
        if (tag != tags.end()) data = tag->second;
        return tag != tags.end();
    };
    image->setOutputIntent(*image, "Coated");
    EXPECT_EQ(tags["OUTPUT_INTENT"], "Coated");
    image->getOutputIntent(*image, text);
    EXPECT_EQ(text, "Coated");
}

TEST(SImage, SaysWhatAnErrorIsAbout) {
    auto image = SImage_NewRecord("40");
    image->name = "/jobs/a.tif";
    image->horiRes = 300;
    image->vertRes = 200;
    image->channels = 4;
    image->format = SImageFormatCode::Extern;
    const ErrorLevel level;
    SImage_SupplyErrorInfos(*image);
    SImage_Error(imgDriverFailed);
    std::string reason, reasons;
    while (Messages_ErrorReason(reason)) reasons = reason + "\n" + reasons;
    EXPECT_EQ(reasons, "    *** image = /jobs/a.tif\n"
                       "    *** acces = read  sequence = topBottom\n"
                       "    *** format = 33\n"
                       "    *** horiRes, vertRes, channels = 300 x 200 x 4\n"
                       "    *** linesCMx, linesCMy = 40.00000, 40.00000\n"
                       "The image file is missing or damaged, of another format than its name says, or not "
                       "for this access or order.\n");
}
