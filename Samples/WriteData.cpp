// Writes the sample game's data folder.

#include "Samples/SampleGame.h"

#include <cstdio>
#include <string_view>

using namespace GameData;

int main(int argumentCount, char** arguments)
{
    if (argumentCount < 2)
    {
        fprintf(stderr, "usage: SampleData <folder> [loose | packed | window]\n");
        return 2;
    }
    const std::string_view form = argumentCount > 2 ? arguments[2] : "loose";
    DataFolder data = MakeSampleGame();
    if (form == "packed")
        data.packedData = Archive{.blockKinds = {BlockKind::LZ4, BlockKind::LZMA, BlockKind::Stored}};
    if (form != "window")
        data.bootConfig["headless"];
    WriteDataFolder(arguments[1], data);
}
