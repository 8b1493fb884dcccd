#include "Modules/Physics/PhysicsSDK.h"

#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Mutex.h"

#include <cstdio>

namespace
{
class PhysicsAllocatorCallback final : public PxAllocatorCallback
{
    void* allocate(size_t size, const char*, const char*, int) override
    {
        return AllocateWithLabel(size, 16, kMemPhysics);
    }
    void deallocate(void* block) override { FreeWithLabel(block, kMemPhysics); }
};

/// Called on any thread.
class PhysicsErrorCallback final : public PxErrorCallback
{
    void reportError(PxErrorCode::Enum code, const char* message, const char* file, int line) override
    {
        if (code == PxErrorCode::eDEBUG_WARNING || code == PxErrorCode::ePERF_WARNING)
            return;
        char text[10240];
        snprintf(text, sizeof(text), "[Physics.PhysX] %s", message);
        const bool isInformation = code == PxErrorCode::eDEBUG_INFO;
        SubmitLogEntry({.message = text, .file = file, .line = line, .mode = isInformation ? kLog : kError});
    }
};

PhysicsAllocatorCallback s_Allocator;
PhysicsErrorCallback s_ErrorCallback;
PxFoundation* s_Foundation;
PxPhysics* s_Physics;
PxCooking* s_Cooking;
PxMaterial* s_DefaultMaterial;
Mutex s_CookingMutex; // for creating and releasing
} // namespace

PxPhysics* GetPhysicsSDK()
{
    return s_Physics;
}

PxCooking* GetPhysicsCooking()
{
    return s_Cooking;
}

PxCooking* CreatePhysicsCooking(const PxCookingParams& parameters)
{
    Mutex::AutoLock lock(s_CookingMutex);
    return PxCreateCooking(PX_PHYSICS_VERSION, *s_Foundation, parameters);
}

void ReleasePhysicsCooking(PxCooking* cooking)
{
    Mutex::AutoLock lock(s_CookingMutex);
    cooking->release();
}

PxMaterial* GetDefaultPxMaterial()
{
    return s_DefaultMaterial;
}

bool InitializePhysicsSDK()
{
    const PxTolerancesScale scale; // metres, and bodies that fall for a second
    s_Foundation = PxCreateFoundation(PX_PHYSICS_VERSION, s_Allocator, s_ErrorCallback);
    if (s_Foundation)
    {
        s_Foundation->setErrorLevel(
            PxErrorCode::Enum(~uint32_t(PxErrorCode::eDEBUG_WARNING | PxErrorCode::ePERF_WARNING)));
        s_Physics = PxCreateBasePhysics(PX_PHYSICS_VERSION, *s_Foundation, scale, false, nullptr);
    }
    if (!s_Physics)
    {
        ReleaseAndForget(s_Foundation);
        LogError("Couldn't load physics");
        return false;
    }
    if (!PxInitExtensions(*s_Physics, nullptr))
        LogError("PxInitExtensions failed!");
    s_Cooking = PxCreateCooking(PX_PHYSICS_VERSION, *s_Foundation, PxCookingParams(scale));
    PxRegisterArticulations(*s_Physics);
    PxRegisterArticulationsReducedCoordinate(*s_Physics);
    PxRegisterHeightFields(*s_Physics);
    s_DefaultMaterial = s_Physics->createMaterial(0.6F, 0.6F, 0);
    return true;
}

void CleanupPhysicsSDK()
{
    ReleaseAndForget(s_DefaultMaterial);
    ReleaseAndForget(s_Cooking);
    if (s_Physics)
        PxCloseExtensions();
    ReleaseAndForget(s_Physics);
    ReleaseAndForget(s_Foundation);
}
