#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Shaders/FastPropertyName.h"

class Shader;
class ShaderPropertySheet;
class Texture;

/// A shader with its properties.
// Provisional: is not registered: references to such an object lead nowhere. Its shader has no passes.
class Material : public NamedObject
{
    DECLARE_NATIVE_CLASS(Material, NamedObject, 21)

public:
    Material(MemLabelId label, ObjectCreationMode mode);

    /// Of objects that nobody gave one. Null when there is no shader for it.
    static Material* GetDefaultMaterial() { return nullptr; }
    /// Of the engine's own. Null when the shader cannot be used.
    static Material* CreateMaterial(Shader& shader, uint32_t hideFlags);

    void SetTexture(FastPropertyName name, const Texture* texture);
    void SetColor(FastPropertyName name, const ColorRGBAf& color);

    /// What is drawn next is drawn by this pass. Gives the ShaderChannel bits of what it reads of each vertex.
    static constexpr uint32_t kCannotBeSet = 0xFFFFFFFF;
    uint32_t SetPass(int32_t pass) const;

protected:
    ~Material() override;

private:
    ShaderPropertySheet* m_Properties;
};
