#pragma once

#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TemporaryFolder.h"

/// What loading stored objects needs besides: the persistent manager, and a folder of its own as the current directory.
///
///     struct SceneTest : testing::Test, LoadingSystem {};
///     ...
///     folder.Write("level0", scene.Bytes());
///     GetPersistentManager()->LoadFileCompletely("level0");
struct LoadingSystem : ObjectSystem
{
    LoadingSystem();
    ~LoadingSystem();

    TemporaryFolder folder;

private:
    VirtualFileSystem m_FileSystem;
};
