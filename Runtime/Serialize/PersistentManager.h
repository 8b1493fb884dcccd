#pragma once

#include "Runtime/Serialize/SerializedObjectIdentifier.h"

class Object;

enum MakeUnpersistentMode
{
    kForgetObject = 0,
    kDestroyFromFile = 1, ///< the file no longer serves the object
};

/// Owns every serialized file, and ties each stored object to its instance ID.
class PersistentManager
{
public:
    /// The main thread's load behind a first dereference. Null when the object cannot be had.
    Object* ReadObject(int32_t instanceID);
    /// What a loading thread has read and nobody has integrated yet.
    Object* FindInThreadedActivationQueue(int32_t instanceID);
    void MakeObjectUnpersistent(int32_t instanceID, MakeUnpersistentMode mode);

    /// References are stored relative to the file that is being read or written.
    int32_t LocalSerializedObjectIdentifierToInstanceID(const LocalSerializedObjectIdentifier& identifier);
    LocalSerializedObjectIdentifier InstanceIDToLocalSerializedObjectIdentifier(int32_t instanceID);
};

/// Null before the engine starts and after it has stopped.
PersistentManager* GetPersistentManager();
