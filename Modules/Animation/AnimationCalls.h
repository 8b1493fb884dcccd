#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Mono/ScriptingWrappers.h"

/// Registers all internal calls of the module.
void RegisterAnimationCalls();

// Registers the calls of a part of the module.
void BindAnimationClipCalls();
void BindAnimationPlayableCalls();
void BindAnimatorCalls();
void BindAvatarCalls();
void BindConstraintCalls();
void BindControllerCalls();
void BindControllerPlayableCalls();
void BindHierarchyOptimizationCalls();
void BindHumanPoseHandlerCalls();
void BindHumanStreamCalls();
void BindHumanTraitCalls();
void BindLegacyAnimationCalls();
void BindStreamCalls();

/// Makes the engine's half of a new object, for its constructor in scripts.
template <class T>
T* CreateObjectForScript(ScriptingObjectPtr wrapper)
{
    const NativeTypeRecord& type = T::GetClassType();
    auto* object = static_cast<T*>(Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
    object->Reset();
    AttachManagedWrapper(wrapper, object);
    object->AwakeFromLoad(kAwakeInstantiated);
    return object;
}
