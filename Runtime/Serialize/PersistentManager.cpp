#include "Runtime/Serialize/PersistentManager.h"

// Provisional: no files, and so no stored objects.

PersistentManager* GetPersistentManager()
{
    static PersistentManager manager;
    return &manager;
}

Object* PersistentManager::ReadObject(int32_t)
{
    return nullptr;
}

Object* PersistentManager::FindInThreadedActivationQueue(int32_t)
{
    return nullptr;
}

void PersistentManager::MakeObjectUnpersistent(int32_t, MakeUnpersistentMode) {}

int32_t PersistentManager::LocalSerializedObjectIdentifierToInstanceID(const LocalSerializedObjectIdentifier&)
{
    return 0;
}

LocalSerializedObjectIdentifier PersistentManager::InstanceIDToLocalSerializedObjectIdentifier(int32_t)
{
    return {};
}
