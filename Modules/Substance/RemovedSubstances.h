#pragma once

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Shaders/Material.h"

// The engine once made materials and textures out of archives. It no longer does, but old games still have such objects
// in their files. They load as objects of their base classes, so that everything else in the file loads, too, and each
// says in the log that it is of no use any more.

class SubstanceArchive final : public NamedObject
{
    DECLARE_NATIVE_CLASS(SubstanceArchive, NamedObject, 184)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
};

/// A material that keeps its shader and its properties.
class ProceduralMaterial final : public Material
{
    DECLARE_NATIVE_CLASS(ProceduralMaterial, Material, 185)
    DECLARE_OBJECT_TRANSFER()

public:
    using Material::Material;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
};

/// A texture without a picture.
class ProceduralTexture final : public Texture
{
    DECLARE_NATIVE_CLASS(ProceduralTexture, Texture, 186)
    DECLARE_OBJECT_TRANSFER()

public:
    using Texture::Texture;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    bool HasMipMap() const override { return false; }
    int GetMipmapCount() const override { return 0; }
};
