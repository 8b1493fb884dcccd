#include "Tests/Support/LoadingSystem.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Serialize/PersistentManager.h"

LoadingSystem::LoadingSystem() : m_FileSystem(NewWithLabel<LocalFileSystem>(kMemFile))
{
    AwakeOrderTable::Initialize();
    InitializeAsyncReadManager();
    CreatePersistentManager();
    SetFileSystem(&m_FileSystem);
    m_FileSystem.SetCurrentDirectory(folder.GetPath());
}

LoadingSystem::~LoadingSystem()
{
    DestroyAllObjects();
    DestroyCachingManager();
    CleanupPersistentManager();
    CleanupAsyncReadManager();
    SetFileSystem(nullptr);
}
