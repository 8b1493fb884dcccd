#include "Modules/Terrain/TerrainCalls.h"
#include "Modules/Terrain/Wind/SpeedTreeWindAsset.h"
#include "Modules/Terrain/Wind/Tree.h"
#include "Runtime/Export/InternalCalls.h"

#define TREE "QuarnEngine.Tree"

void BindTreeCalls()
{
    // Only tools that make trees have such data.
    BindProperty<[](Tree&) -> Object* { return nullptr; }, [](Tree&, PPtr<Object>) {}>(TREE, "data");
    BindProperty<[](Tree& self) -> bool {
        return static_cast<SpeedTreeWindAsset*>(self.GetSpeedTreeWindAsset()) != nullptr;
    }>(TREE, "hasSpeedTreeWind");
}
