#include "Tests/Support/PhysicsSystem.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsModule.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Transform/Transform.h"

#include <stdexcept>

PhysicsSystem::PhysicsSystem()
{
    InitializePhysicsModule();
    auto* manager = MakeObject<PhysicsManager>();
    manager->Reset();
    SetManagerPtrInContext(kPhysicsManager, manager);
    manager->AwakeFromLoad(kAwakeDefault);
}

PhysicsSystem::~PhysicsSystem()
{
    DestroyAllObjects();
    CleanupPhysicsModule();
}

GameObject& PhysicsSystem::MakeGameObject(const char* name, const Vector3f& position)
{
    GameObject& gameObject = *CreateActiveGameObjectWithComponents(name, {"Transform"});
    gameObject.GetTransform()->SetPosition(position);
    return gameObject;
}

Component& PhysicsSystem::AddComponent(GameObject& gameObject, const NativeTypeRecord& type)
{
    core::string error;
    Component* component = gameObject.AddComponentInternal(&type, nullptr, &error);
    if (!component)
        throw std::runtime_error(error.c_str());
    return *component;
}

void PhysicsSystem::Step(int count)
{
    for (int i = 0; i < count; ++i)
        SimulatePhysics(GetDefaultPhysicsScene(), 0.02f);
}
