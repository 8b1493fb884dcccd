// Writes the sample game's data folder.

#include "Tests/Support/GameData/DataFolder.h"

#include <cstdio>

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2)
    {
        fprintf(stderr, "usage: SampleData <folder>\n");
        return 2;
    }
    GameData::DataFolder data;
    data.bootConfig = {{"headless", ""}, {"force-gfx-direct", ""}};
    data.initializeOnLoadCalls = {{"Game.dll", "Lanterns", "Game", "Start", 3}};
    GameData::WriteDataFolder(arguments[1], data);
}
