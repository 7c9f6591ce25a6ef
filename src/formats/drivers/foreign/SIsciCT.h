// The next Scitex picture that is opened isn't placed on its page.
#pragma once

void SIsciCT_SetNoFLYT(); // a plain file
void SIufsCT_SetNoFLYT(); // one on a disk
