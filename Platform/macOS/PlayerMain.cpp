#include "Platform/macOS/PlayerMain.h"

#include <cstdio>

// Provisional: the engine cannot start a game yet.
int PlayerMain(int, const char**)
{
    printf("This build of the player cannot run a game yet.\n");
    return 0;
}
