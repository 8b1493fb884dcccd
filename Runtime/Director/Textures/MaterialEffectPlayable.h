#pragma once

#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/Director/Textures/TexturePlayable.h"

class Material;

/// Draws the pictures of its inputs with a material: the first of them is its first texture, the second its second, and
/// so on, in the order in which the material's property sheet has them. Inputs without a picture don't count.
///
///     auto& blur = graph.CreatePlayable<MaterialEffectPlayable>();
///     blur.SetMaterial(PPtr<Material>(material));
///     Playable::Connect(&film, &blur, 0, -1);
///
/// The picture is as wide as the widest of them, and as high as the highest. The material keeps the textures.
class MaterialEffectPlayable final : public TexturePlayable
{
public:
    PPtr<Material> GetMaterial() const { return m_Material; }
    void SetMaterial(PPtr<Material> material)
    {
        m_Material = material;
        m_MaterialReference = AssetReference(material.GetInstanceID());
    }
    /// -1, as at first, stands for all passes, one after the other.
    int32_t GetPass() const { return m_Pass; }
    void SetPass(int32_t pass) { m_Pass = pass; }

    void ProcessFrame(int32_t port, const PlayableFrameInfo& frame) override;
    ScriptingClassPtr GetScriptingType() const override;

private:
    PPtr<Material> m_Material;
    AssetReference m_MaterialReference;
    int32_t m_Pass = -1;
};
