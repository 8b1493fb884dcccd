#pragma once

#include <cstdint>

class Material;

/// The engine's own ways to copy a texture into another.
enum BlitMaterialKind : uint32_t
{
    kBlitMaterialCopy,
    kBlitMaterialFromArraySlice,
    kBlitMaterialCopyDepth, ///< into colours
    kBlitMaterialConvertTexture,
    kBlitMaterialToDepth,
    kBlitMaterialToDepthMS,
    kBlitMaterialFromArraySliceToDepth,
    kBlitMaterialFromArraySliceToDepthMS,
    kBlitMaterialToArraySlice,
    kBlitMaterialCopyHDRTonemap, ///< to a display that shows more than others
    kBlitMaterialCubeToEquirect,
    // These are for the levels of cubes: see CubemapBlits.h
    kBlitMaterialCubeCopy,
    kBlitMaterialCubeBlur,
    kBlitMaterialCubeBlend,
    kBlitMaterialGUITexture, ///< for GUIs: see GUITexture.h
    kBlitMaterialCount
};

/// Returns null, with an error in the log, when the game lacks the shader.
Material* GetBlitMaterial(BlitMaterialKind kind);
/// Call it after all objects are gone.
void ReleaseBlitResources();
