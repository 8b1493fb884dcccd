#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/TypeRegistry.h"

#include <type_traits>

enum ClassKind
{
    kConcreteClass,
    kAbstractClass, ///< has no instances of its own
};

/// Makes a native class known: called for each class by its module, when the engine starts.
///
///     RegisterClass<GameObject>("Core", {.initialize = &GameObject::InitializeClass});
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

template <class T>
void RegisterAbstractClass(const char* moduleName)
{
    RegisterClass<T, kAbstractClass>(moduleName);
}
