#pragma once

#include "server/board/TarvBox.h"

Owned<TarvBox> OpenEmulatedBoard(); // its drum turns so fast that it always has room
