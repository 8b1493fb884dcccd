// Writes the sample game's data folder.

#include "Tests/Support/GameData/DataFolder.h"

#include <cstdio>

using namespace GameData;

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2)
    {
        fprintf(stderr, "usage: SampleData <folder>\n");
        return 2;
    }
    DataFolder data;
    data.bootConfig = {{"headless", ""}, {"force-gfx-direct", ""}};
    const ObjectRef lantern = data.AddScript("Lantern", "Lanterns");
    SerializedFile& street = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(street, AddGameObject(street, "Lantern"), lantern, {Float("secondsUntilDawn", 0.5)});
    WriteDataFolder(arguments[1], data);
}
