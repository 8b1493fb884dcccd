#pragma once

class Material;

/// The materials with which the GUI draws. Each is made when somebody first asks for it, of one of the engine's hidden
/// shaders; null when the game lacks that. All but the first leave out what lies outside the GUI's clip
/// (SetGUIClipRect).
enum GUIMaterialKind
{
    kGUIBlitMaterial,  ///< a texture as it is, without blending
    kGUIBlendMaterial, ///< a texture
    kGUITextMaterial,  ///< the alpha of a font's texture
    kGUIRoundedRectMaterial,
    kGUIRoundedRectWithColorPerBorderMaterial,
    kGUIRoundedRectPremultipliedMaterial, ///< for textures whose colours are multiplied by their alpha already
    kGUIMaterialCount
};
/// Main thread only.
Material* GetGUIMaterial(GUIMaterialKind kind);

/// When the engine ends, and the objects with it.
void ForgetGUIMaterials();
