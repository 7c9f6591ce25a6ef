// The Python scripts of this folder, which share nothing with the code under test.
#pragma once

#include "base/texts/StringOp.h"

#include <string>

// The command for "SCRIPT ARGUMENT...".
inline std::string PythonCommand(const std::string& words) {
    return "PYTHONDONTWRITEBYTECODE=1 PYTHONPATH=" + ShellQuote(SOURCES) + " " PYTHON " " +
           ShellQuote(SOURCES "/tests/server/") + words;
}
