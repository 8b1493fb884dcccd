// Writes the sample game's data folder.

#include "Samples/SampleGame.h"

#include <cstdio>

using namespace GameData;

int main(int argumentCount, char** arguments)
{
    if (argumentCount < 2)
    {
        fprintf(stderr, "usage: SampleData <folder> [packed]\n");
        return 2;
    }
    DataFolder data = MakeSampleGame();
    if (argumentCount > 2)
        data.packedData = Archive{.blockKinds = {BlockKind::LZ4, BlockKind::LZMA, BlockKind::Stored}};
    WriteDataFolder(arguments[1], data);
}
