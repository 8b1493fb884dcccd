#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"

class CustomRenderTexture;
class Material;
class RenderTexture;

/// Has the custom render textures painted, once a frame: first those that others read. Main thread only.
class CustomRenderTextureManager
{
public:
    /// From its next update on the texture is painted, unless its materials can't do so.
    void Register(CustomRenderTexture& texture);
    void Unregister(CustomRenderTexture& texture);

    void Update();
    /// With the next update, from the first contents on.
    void PaintAllAnew();

    /// All that are painted.
    const dynamic_array<CustomRenderTexture*>& GetTextures() const { return m_Textures; }

private:
    using List = dynamic_array<CustomRenderTexture*>;

    void Activate(CustomRenderTexture& texture);
    void InitializeTextures();
    void UpdateTextures();
    /// `image` is a cube's face, or a volume's slice.
    void DrawInitialization(CustomRenderTexture& texture, RenderTexture& target, int32_t image);
    static void DrawUpdate(CustomRenderTexture& texture, Material& material, int32_t image);

    List m_NewTextures{kMemTexture};
    List m_Textures{kMemTexture};
    PPtr<Material> m_CopyMaterial;
    int64_t m_LastFrame = -1;
};

CustomRenderTextureManager& GetCustomRenderTextureManager();
