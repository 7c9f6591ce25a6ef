// A private place for one test program: a fresh directory tree, the environment that names it, and
// the message catalogues. The current directory lies in it, so tests may write relative names.
#pragma once

void MakePlace();
void RemovePlace();
