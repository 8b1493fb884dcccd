#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/PersistentManager.h"

class TemporaryFolder;
class Texture2D;

// Assets in files of the test's folder. Once such a one is unloaded, who names it gets it again:
//
//     folder.Write("assets", file.Bytes());
//     PPtr<Font> font = GetStoredAsset<Font>("assets", 4);
//     UnloadAsset(font);

/// Loads it, if need be.
template <class T = Object>
T* GetStoredAsset(const char* file, int32_t id = 1)
{
    return dynamic_object_cast<T>(
        Object::IDToPointer(GetPersistentManager()->GetInstanceIDFromPathAndFileID(file, id)));
}

/// Two by two pixels, each of another colour, and one of them clear. In the file "coin", which the first call writes.
Texture2D* GetStoredTexture(const TemporaryFolder& folder);

/// Unloads an asset as scripts do it.
void UnloadAsset(Object* asset);
