#include "Tests/Support/ObjectSystem.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Threads/CurrentThread.h"

ObjectSystem::ObjectSystem()
{
    CurrentThread::SetMainThread();
    InitializeCleanupRecord::InitializeAll();
    TypeRegistry::AssignRuntimeTypeIndices();
    InitializeManagerContext();
}

ObjectSystem::~ObjectSystem()
{
    DestroyAllObjects();
    InitializeCleanupRecord::CleanupAll();
}

void ObjectSystem::DestroyAllObjects()
{
    dynamic_array<int32_t> instanceIDs;
    Object::FindAllDerivedObjectIDs(Object::GetClassType(), instanceIDs, true);
    for (const int32_t instanceID : instanceIDs) // one may destroy others
        DeleteObjectInternal(Object::FindLoaded(instanceID));
}
