// Writes the sample game's data folder, or that of its parcel hall.

#include "Samples/ParcelHall.h"
#include "Samples/SampleGame.h"

#include <cstdio>
#include <string_view>

using namespace GameData;

int main(int argumentCount, char** arguments)
{
    if (argumentCount < 2)
    {
        fprintf(stderr, "usage: SampleData <folder> [window | loose | packed] [<address of the head office>]\n");
        return 2;
    }
    // The address counts only as the third argument, so asking for the parcel hall means spelling
    // out the form as well.
    const std::string_view form = argumentCount > 2 ? arguments[2] : "window";
    DataFolder data = argumentCount > 3 ? MakeParcelHall(arguments[3]) : MakeSampleGame();
    if (form == "packed")
        data.packedData = Archive{.blockKinds = {BlockKind::LZ4, BlockKind::LZMA, BlockKind::Stored}};
    // Nothing but "window" and "packed" is looked for, so any other word, even a misspelt one,
    // gives loose files and a headless start.
    if (form != "window")
        data.bootConfig["headless"];
    WriteDataFolder(arguments[1], data);
}
