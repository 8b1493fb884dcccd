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
    /// Paints the texture from its next update on, unless its materials can't do so.
    void Register(CustomRenderTexture& texture);
    void Unregister(CustomRenderTexture& texture);

    void Update();
    /// Begins again with the first contents, in the next update.
    void PaintAllAnew();

    /// All textures that are painted.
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
