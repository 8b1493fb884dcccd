#pragma once

class Material;

/// The materials with which the GUI draws. Each is made when somebody first asks for it, of one of the engine's hidden
/// shaders; null when the game lacks that. All but the first leave out what lies outside the GUI's clip
/// (SetGUIClipRect).
enum GUIMaterialKind
{
    kGUIBlitMaterial,  ///< draws a texture as it is, without blending
    kGUIBlendMaterial, ///< draws a texture
    kGUITextMaterial,  ///< draws the alpha of a font's texture
    kGUIRoundedRectMaterial,
    kGUIRoundedRectWithColorPerBorderMaterial,
    kGUIRoundedRectPremultipliedMaterial, ///< for textures whose colours are multiplied by their alpha already
    kGUIMaterialCount
};
/// Returns null if the game lacks the shader. Main thread only.
Material* GetGUIMaterial(GUIMaterialKind kind);

/// Called when the engine ends, and all objects with it.
void ForgetGUIMaterials();
