#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

class Texture2D;

/// A material that terrains are painted with: grass, sand, rock. Several terrains may share one, and look each frame
/// whether it has changed.
class TerrainLayer : public NamedObject
{
    DECLARE_NATIVE_CLASS(TerrainLayer, NamedObject, 1953259897)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    /// The hash of all but the name, so that equal layers are known. With `includesTextureState`, textures must also
    /// look alike.
    uint32_t ComputeContentHash(bool includesTextureState) const;

    PPtr<Texture2D> m_DiffuseTexture;
    PPtr<Texture2D> m_NormalMapTexture;
    PPtr<Texture2D> m_MaskMapTexture;
    Vector2f m_TileSize = {2, 2}; ///< in metres, as the next one
    Vector2f m_TileOffset = {0, 0};
    ColorRGBAf m_Specular = {0, 0, 0, 0};
    float m_Metallic = 0;
    float m_Smoothness = 0;
    float m_NormalScale = 1;
    // The values that 0 and 1 in the textures' channels stand for.
    Vector4f m_DiffuseRemapMin = {0, 0, 0, 0};
    Vector4f m_DiffuseRemapMax = {1, 1, 1, 1};
    Vector4f m_MaskMapRemapMin = {0, 0, 0, 0};
    Vector4f m_MaskMapRemapMax = {1, 1, 1, 1};
};

/// Binds the calls of scripts.
void BindTerrainLayerCalls();
