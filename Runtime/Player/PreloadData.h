#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Lists what to load before the objects of a scene, or of the global managers: the first object of the assets file
/// beside them.
class PreloadData : public NamedObject
{
    DECLARE_NATIVE_CLASS(PreloadData, NamedObject, 150)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    const dynamic_array<PPtr<Object>>& GetAssets() const { return m_Assets; }
    const dynamic_array<core::string>& GetDependencies() const { return m_Dependencies; } ///< asset bundles, by name

private:
    dynamic_array<PPtr<Object>> m_Assets;
    dynamic_array<core::string> m_Dependencies;
    bool m_ExplicitDataLayout = false;
};
