#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/InitializeCleanupRecord.h"

#include <type_traits>

enum ClassKind
{
    kConcreteClass,
    kAbstractClass, ///< has no instances of its own
};

/// Makes a native class known to the engine. REGISTER_NATIVE_CLASS calls it at the right moment.
template <class T, ClassKind kind = kConcreteClass>
void RegisterClass(const char* moduleName, const ClassCallbacks& callbacks = {}, const char* nameSpace = "",
                   std::span<const TypeAttribute> attributes = {})
{
    NativeTypeRecord description;
    description.base = &T::Super::GetClassType();
    description.factory = [](MemLabelId label, ObjectCreationMode mode) -> Object*
    {
        if constexpr (kind == kConcreteClass)
            return NewWithLabel<T>(label, label, mode);
        else
            return nullptr;
    };
    description.className = T::kClassName;
    description.nameSpace = nameSpace;
    description.moduleName = moduleName;
    description.persistentTypeID = T::kPersistentTypeID;
    description.instanceSize = sizeof(T);
    description.isAbstract = kind == kAbstractClass;
    description.isSealed = std::is_final_v<T>;
    description.attributes = attributes.data(); // static data of the class
    description.attributeCount = attributes.size();
    TypeRegistry::RegisterType(description, T::s_ClassType, callbacks);
}

/// Stands once in the source file of every native class, with its module and what RegisterClass takes besides:
///
///     REGISTER_NATIVE_CLASS(TagManager, "Core")
///     REGISTER_NATIVE_CLASS(GameObject, "Core", {.initialize = &GameObject::InitializeClass})
///     REGISTER_ABSTRACT_CLASS(Renderer, "Core")
///
/// The class is known from the engine's first start-up step on; its runtime type index comes with those of all others.
#define REGISTER_NATIVE_CLASS(Class, ...) ENGINE_REGISTER_CLASS(Class, kConcreteClass, __VA_ARGS__)
#define REGISTER_ABSTRACT_CLASS(Class, ...) ENGINE_REGISTER_CLASS(Class, kAbstractClass, __VA_ARGS__)

#define ENGINE_REGISTER_CLASS(Class, kind, ...)                                                                        \
    static const InitializeCleanupRecord s_Register##Class([](void*) { RegisterClass<Class, kind>(__VA_ARGS__); },     \
                                                           nullptr, kClassRegistrationOrder);

/// The type registry itself has order 0.
constexpr int32_t kClassRegistrationOrder = 1;
