#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

#include <span>

template <class T>
class dynamic_array;

/// Functions that are called once for a class: when the engine starts, when graphics are there, and when the engine
/// stops.
struct ClassCallbacks
{
    void (*initialize)() = nullptr;
    void (*postInitialize)() = nullptr;
    void (*cleanup)() = nullptr;
};

/// All native classes by name, by the class ID of files, and by runtime index.
///
/// Modules register their classes at start-up, then the indices are assigned, once. From then on any thread may ask.
class TypeRegistry
{
public:
    /// Copies the description into the class's own record. See RegisterClass in ClassRegistration.h.
    static void RegisterType(const NativeTypeRecord& description, NativeTypeRecord& record,
                             const ClassCallbacks& callbacks = {});
    /// Registers a type that is no class: an argument of messages.
    static void RegisterValueType(int32_t persistentTypeID, NativeTypeRecord& record, const char* name,
                                  const char* nameSpace);
    static void AssignRuntimeTypeIndices();

    static const NativeTypeRecord* FindTypeByPersistentTypeID(int32_t persistentTypeID);
    static const NativeTypeRecord* FindTypeByName(const char* name, bool ignoreCase = false);

    /// Appends the class itself and all classes derived from it.
    static void FindAllDerivedClasses(const NativeTypeRecord& type, dynamic_array<const NativeTypeRecord*>& derived,
                                      bool onlyNonAbstract = false);

    /// Stands for a class ID that no class has, since files may name any. It is derived from nothing.
    static const NativeTypeRecord* GetOrCreateUnregisteredType(int32_t persistentTypeID);

    /// All classes, in the order of their runtime indices.
    static std::span<const NativeTypeRecord* const> GetRuntimeTypes();

    static void CallInitializeClass();
    static void CallPostInitializeClass();
    static void CallCleanupClass(); ///< in reverse order
};
