#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

enum FindObjectsMode : int32_t
{
    kFindLoadedObjects = 0, ///< with assets; not what is hidden from searches
    kFindSceneObjects = 1,  ///< no assets
    kFindEverything = 2,
};
enum FindObjectsSortMode : int32_t
{
    kDontSortObjects = 0,
    kSortObjectsByInstanceID = 1,
};

/// All objects of a script type (a System.Type), as an array of that type. Null, and a line in the log, when it can
/// have none. `includeInactive`: in scenes, also those on game objects that are not active. Main thread only.
ScriptingArrayPtr FindObjectsOfTypeForScripting(ScriptingObjectPtr type, FindObjectsMode mode, bool includeInactive,
                                                FindObjectsSortMode sortMode);

/// Whether there is such an object in memory, or in a file that is open.
bool DoesObjectWithInstanceIDExist(int32_t instanceID);
