#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/StringRef.h"

/// The assets that every player brings along: shaders, simple meshes, the default font and skin. They lie in a file of
/// the application's bundle, and each is loaded when it is first asked for:
///
///     Mesh* cube = GetBuiltinResourceManager().GetResource<Mesh>("Cube.fbx");
///
/// Ready once there are graphics. Main thread only.
class BuiltinResourceManager
{
public:
    explicit BuiltinResourceManager(MemLabelId label) : m_Resources(label) {}

    void RegisterResources();
    /// Destroys them all: from here on there are none.
    void DestroyLoadedResources();

    /// Only finds resources of this very class. 0 when there is none; nothing is loaded.
    int32_t FindInstanceID(const NativeTypeRecord& type, core::string_ref name) const;

    /// Returns null when there is none, which is logged, except before the graphics are there.
    Object* GetResource(const NativeTypeRecord& type, core::string_ref name) const;
    template <class T>
    T* GetResource(core::string_ref name) const
    {
        return static_cast<T*>(GetResource(T::GetClassType(), name));
    }

private:
    struct Resource
    {
        const char* name;
        int32_t classID;
        int32_t instanceID;
    };
    static bool IsBefore(const Resource& a, const Resource& b);

    dynamic_array<Resource> m_Resources; // by name, then by class
    bool m_TableComplete = false;
};

BuiltinResourceManager& GetBuiltinResourceManager();
