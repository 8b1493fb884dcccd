#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Shaders/Material.h"

class SharedMaterialData;

/// The textures of a material that are streamed tile by tile, by the numbers that its shader gives them. They are
/// loaded when the material is first drawn with, and bound to its properties.
class MaterialTextureStacks
{
public:
    MaterialTextureStacks() = default;
    MaterialTextureStacks(const MaterialTextureStacks&) = delete;
    ~MaterialTextureStacks() { Release(); }

    /// Takes what the material has stored. The properties are new, so that all is bound again.
    void SetStored(const SharedMaterialData& data, const dynamic_array<BuildTextureStackReference>& stacks);
    bool NeedsUpdate() const { return m_NeedsUpdate && IsVirtualTexturingEnabled(); }
    void Update(SharedMaterialData& data, const char* materialName);
    /// Called when the material's data are copied.
    void CopyFrom(const MaterialTextureStacks& source, SharedMaterialData& data);
    void Release();

    /// Returns null when the shader has no such stack, or it isn't loaded.
    TextureStackReference* Find(const SharedMaterialData& data, FastPropertyName name) const;

private:
    static void Bind(SharedMaterialData& data, const TextureStackReference* stack, size_t index);

    dynamic_array<BuildTextureStackReference> m_Stored{kMemMaterial};
    dynamic_array<TextureStackReference*> m_Stacks{kMemMaterial}; ///< null: could not be loaded
    bool m_NeedsUpdate = false;                                   ///< never, when the shader has no stacks
};
