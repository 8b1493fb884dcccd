#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector2f.h"

#include <map>

class ShaderPropertySheet;
class Texture;

/// A texture and how it is laid over a surface.
struct QuarnTexEnv
{
    static const char* GetTypeString() { return "QuarnTexEnv"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<Texture> m_Texture;
    Vector2f m_Scale = Vector2f(1, 1);
    Vector2f m_Offset = Vector2f(0, 0);
};

/// The values that a material is stored with. Some may be for shaders that it had before: they are kept, and count
/// again with the next shader that asks for them.
///
///     saved.AddMissingShaderProperties(shaderDefaults);
///     saved.AssignDefinedPropertiesTo(sheet);            // what is drawn with
///
/// One name may have a value of each kind. Only the material's own thread uses it.
class QuarnPropertySheet
{
public:
    template <class T>
    using Map = std::map<FastPropertyName, T>;

    static const char* GetTypeString() { return "QuarnPropertySheet"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    QuarnTexEnv& GetOrAddTexEnv(FastPropertyName name) { return m_TexEnvs[name]; }
    /// Values that are there already stay.
    void AddMissingFrom(const QuarnPropertySheet& source);
    /// Only changes values that are there. Returns how many it found in the source.
    int32_t CopyMatchingFrom(const QuarnPropertySheet& source);

    /// Gives every property of a shader a value: what the shader says itself.
    void AddMissingShaderProperties(const ShaderPropertySheet& defaults);
    /// Sets those properties that the sheet also has, with the same kind of value. Textures are loaded.
    void AssignDefinedPropertiesTo(ShaderPropertySheet& sheet) const;
    /// Sets textures where the other sheet has none.
    void AssignMissingTexturesTo(ShaderPropertySheet& sheet) const;

    Map<QuarnTexEnv> m_TexEnvs;
    Map<float> m_Floats;
    Map<int32_t> m_Ints;
    Map<ColorRGBAf> m_Colors;
};
