#include "ipc/SDevAllo.h"

#include "base/messages/Messages.h"
#include "ipc/SRM.h"
#include "support/Loopback.h"

#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

namespace {

class SDevAllo : public testing::Test {
    void SetUp() override {
        setenv("PATH", (std::string(VADAZEV) + ":" + std::getenv("PATH")).c_str(), 1);
        setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
        std::ofstream(std::string(std::getenv("QL_CUSTOMER")) + "/devices.Quelor")
            << "# class:host:device:alternative:parameters\n"
               " \t\n"
               "   # nothing\n"
               "mod270::/dev/mo|1:ccdisk1\n"
               " mod270 :other:/dev/mo2\n"
               "mod270::/dev/mo3:ccdisk3:a:b # six fields\n"
               "mod270::  # no device: \n"
               "unheard of:far:a\\:b\\#c::x\n"
               "novaJET:far:/dev/lp1:NovaPro50:[100]\n"
               "novaJET::/dev/lp2:Mimaki"; // without a line end
    }
};

std::string names(const SDevAlloList& list) {
    std::string text;
    for (const SDevAlloDevice& device : list)
        text += device.host + ":" + device.device + (device.inUse ? "! " : " ");
    return text;
}

} // namespace

TEST_F(SDevAllo, SharesTheSitesDevices) {
    EXPECT_EQ(names(SDevAllo_GetListOfAllDevices()),
              "testhost:/dev/mo|1 other:/dev/mo2 far:a\\:b\\#c far:/dev/lp1 testhost:/dev/lp2 ");
    SDevAlloList list = SDevAllo_GetListOfDevices(SDevAlloClass::Mod270, "");
    ASSERT_EQ(names(list), "testhost:/dev/mo|1 ");
    std::string host, device, reservation;
    EXPECT_FALSE(SDevAllo_AllocateDevice(list, SDevAlloShare::Whole, host, device, reservation));
    EXPECT_EQ(SDevAllo_error, devNoneSelected);
    list[0].selected = true;
    EXPECT_TRUE(SDevAllo_AllocateDevice(list, SDevAlloShare::Unique, host, device, reservation));
    EXPECT_TRUE(list.empty());
    EXPECT_TRUE(reservation.starts_with("testhost:/dev/moX1:")) << reservation;

    EXPECT_EQ(names(SDevAllo_GetListOfDevices(SDevAlloClass::Mod270, "")), "testhost:/dev/mo|1! ");
    EXPECT_EQ(names(SDevAllo_GetListOfFreeDevices(SDevAlloClass::Mod270)), "other:/dev/mo2 ");
    SDevAllo_ReleaseDevice(reservation);
    EXPECT_EQ(names(SDevAllo_GetListOfDevices(SDevAlloClass::Mod270, "")), "testhost:/dev/mo|1 ");

    EXPECT_TRUE(SDevAllo_DevnameFromAltdevn("ccdisk1", device));
    EXPECT_EQ(device, "/dev/mo|1");
    EXPECT_FALSE(SDevAllo_DevnameFromAltdevn("ccdisk3", device));

    EXPECT_TRUE(SDevAllo_InquireNovaJET(host, device, reservation));
    EXPECT_EQ(reservation, "testhost:/dev/lp2:*"); // rather than one that is far away
    SDevAllo_LastPrinterType(device);
    EXPECT_EQ(device, "mimaki");
}

TEST(SDevAlloWithoutFile, SaysSo) {
    ErrorLevel level;
    EXPECT_TRUE(SDevAllo_GetListOfAllDevices().empty());
    EXPECT_EQ(SDevAllo_error, devNoFile);
}

TEST(SDevAlloPrinter, HasASizeAndTwoTexts) {
    const struct {
        std::string parameters, type;
        int width, height;
        double resolution;
        std::string first, second;
    } cases[] = {
        {"", "novajet2", 10038, 14172, 118.1102362, "", ""},
        {"  Stylus[200]", "Stylus", 5669, 7620, 283.465, "", ""},
        {"[,,100]{ a\\,b , last }", "novajet2", 10038, 14172, 100, "a,b", "last"},
        {"mimaki [100]", "mimaki ", 1181, 1667, 118.1102362, "", ""},
        {"pipe[ 10 , 20 , 50 ]{x", "pipe", 50, 100, 50, "", ""},
        {"pipe[1e300,1,0]{x}", "pipe", 2147483647, 11, 118.1102362, "x", ""},
    };
    for (const auto& [parameters, type, width, height, resolution, first, second] : cases) {
        const SDevAlloPrinter printer = SDevAllo_GetPrinterParams(parameters);
        EXPECT_EQ(printer.type, type) << parameters;
        EXPECT_EQ(printer.width, width) << parameters;
        EXPECT_EQ(printer.height, height) << parameters;
        EXPECT_EQ(printer.resolution, resolution) << parameters;
        EXPECT_EQ(printer.first, first) << parameters;
        EXPECT_EQ(printer.second, second) << parameters;
    }
    std::string inBraces, rest;
    SDevAllo_GetFormplotParams("one { \\{two } three\\:", inBraces, rest);
    EXPECT_EQ(inBraces, " {two ");
    EXPECT_EQ(rest, "one  three:");
}
