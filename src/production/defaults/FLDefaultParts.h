// What the sources of FLDefault share, and the switches that FLScreen takes with it.
#pragma once

#include "production/FLConfig.h"
#include "production/defaults/FLDefaultEdit.h"

// The site's switches, as they were at the first call. They decide which fields of an element are written, so
// saving would drop some when reziz.cfg could not be read then.
const FLConfigSettings& FLDefault_Settings();
bool FLDefault_SettingsAreSound();

// Opened by every operation on the program's store. Only the outermost one may load the file, so that no
// element vanishes under those that are at work.
class FLDefaultAccess {
public:
    enum Kind { Question, Edit }; // a question follows the file
    explicit FLDefaultAccess(Kind kind = Question);
    ~FLDefaultAccess();
    FLDefaultAccess(const FLDefaultAccess&) = delete;
    FLDefaultAccess& operator=(const FLDefaultAccess&) = delete;

    FLDefaultList& list(FLDefaultClass elementClass) const; // empty when the file couldn't be followed

    template <class Values>
    Values* standard(FLDefaultClass elementClass, const FLDefaultElementInfo& info = {}) const {
        FLDefaultElement* element = FLDefault_SearchStandard(list(elementClass), info);
        return element ? std::get_if<Values>(&element->values) : nullptr;
    }
};
