#pragma once

namespace quarvel::platform {

// Blocks from malloc of 1 MB and more go back to the system as soon as they are freed. Left to itself, the C library
// soon keeps them, for each thread that ever had one.
void giveBackLargeBlocks();

}  // namespace quarvel::platform
