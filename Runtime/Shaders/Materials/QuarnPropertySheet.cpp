/*
 * Keeps a material's stored values in one map per kind, and moves them between files, shader
 * defaults and the sheet that is drawn with. Transfer writes the maps in the order of the names
 * and still reads an older layout. The merging methods differ in which side wins: the AddMissing
 * ones keep what is there, CopyMatchingFrom overwrites but adds nothing, and the Assign ones write
 * just to properties that the sheet already has. Values without a place in the sheet stay in the
 * maps untouched.
 */
#include "Runtime/Shaders/Materials/QuarnPropertySheet.h"

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"

namespace
{
/// A name as the first layouts stored it.
struct OldPropertyName
{
    // Gives the name of the run-time type, not of this struct, because the struct stands in for it
    // as the key of old maps.
    static const char* GetTypeString() { return "FastPropertyName"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // In these layouts a key is a struct with one string inside, while the present layout
        // writes the bare string.
        transfer.Transfer(name, "name");
    }
    // Needed for use as a std::map key; it compares the text, so no run-time number is involved.
    bool operator<(const OldPropertyName& other) const { return name < other.name; }

    core::string name;
};

/// Files are in the order of the names themselves: the numbers differ from one run to the next.
template <class T, class TransferFunction>
void TransferValues(std::map<FastPropertyName, T>& values, const char* field, TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsWriting)
    {
        // If _MainTex had number 3 and _Color number 7, the map itself would give _MainTex first.
        // This copy gives _Color first in every run.
        std::map<core::string, T> sorted;
        for (const auto& [name, value] : values)
            sorted.emplace(name.GetName(), value);
        transfer.Transfer(sorted, field);
    }
    else if (transfer.IsVersionSmallerOrEqual(2))
    {
        // The keys have another shape here, so the field can't be read into `values` directly.
        std::map<OldPropertyName, T> old;
        transfer.Transfer(old, field);
        // A field that wasn't read leaves the present values alone; clearing them first would lose
        // them.
        if (!transfer.DidReadLastField())
            return;
        values.clear();
        for (const auto& [name, value] : old)
            values.emplace(FastPropertyName(name.name.c_str()), value);
    }
    else
        transfer.Transfer(values, field);
}

template <class T>
void AddMissing(std::map<FastPropertyName, T>& values, const std::map<FastPropertyName, T>& source)
{
    // insert skips a key that is already there, so its value survives.
    values.insert(source.begin(), source.end());
}

template <class T>
int32_t CopyMatching(std::map<FastPropertyName, T>& values, const std::map<FastPropertyName, T>& source)
{
    // Counts names found, not values changed: one that was equal already counts as well.
    int32_t count = 0;
    for (const auto& [name, value] : source)
        if (const auto found = values.find(name); found != values.end())
        {
            found->second = value;
            ++count;
        }
    return count;
}

/// Calls `add` with every property of a kind.
template <class Add>
void ForEachProperty(const ShaderPropertySheet& sheet, ShaderPropertyType type, const Add& add)
{
    for (uint32_t i = 0; i < sheet.GetPropertyCount(type); ++i)
        add(sheet.GetProperty(i, type));
}
} // namespace

template <class TransferFunction>
void QuarnTexEnv::Transfer(TransferFunction& transfer)
{
    // One function both reads and writes, so the names and order of these fields are the stored
    // layout.
    transfer.Transfer(m_Texture, "m_Texture");
    transfer.Transfer(m_Scale, "m_Scale");
    transfer.Transfer(m_Offset, "m_Offset");
}

template <class TransferFunction>
void QuarnPropertySheet::Transfer(TransferFunction& transfer)
{
    // Raise this when the layout changes, and keep the checks for older versions, which decide how
    // such files are read.
    transfer.SetVersion(3);
    TransferValues(m_TexEnvs, "m_TexEnvs", transfer);
    // Layouts up to version 2 have no integers. The field is skipped for them, and m_Ints keeps
    // what it had.
    if (!transfer.IsVersionSmallerOrEqual(2))
        TransferValues(m_Ints, "m_Ints", transfer);
    TransferValues(m_Floats, "m_Floats", transfer);
    TransferValues(m_Colors, "m_Colors", transfer);
}
// The template's body is in this file alone, so other files can link just with the transfer types
// listed here. A new type needs its own line.
template void QuarnPropertySheet::Transfer(StreamedBinaryWrite&);
template void QuarnPropertySheet::Transfer(StreamedBinaryRead&);
template void QuarnPropertySheet::Transfer(PPtrRemapTransfer&);
template void QuarnPropertySheet::Transfer(TypeTreeGenerator&);
template void QuarnPropertySheet::Transfer(SafeBinaryRead&);

void QuarnPropertySheet::AddMissingFrom(const QuarnPropertySheet& source)
{
    AddMissing(m_Ints, source.m_Ints);
    AddMissing(m_Floats, source.m_Floats);
    AddMissing(m_Colors, source.m_Colors);
    AddMissing(m_TexEnvs, source.m_TexEnvs);
}

int32_t QuarnPropertySheet::CopyMatchingFrom(const QuarnPropertySheet& source)
{
    // The kinds are added up, so a name that matches both as a float and as a colour counts twice.
    return CopyMatching(m_Ints, source.m_Ints) + CopyMatching(m_Floats, source.m_Floats) +
           CopyMatching(m_Colors, source.m_Colors) + CopyMatching(m_TexEnvs, source.m_TexEnvs);
}

void QuarnPropertySheet::AddMissingShaderProperties(const ShaderPropertySheet& defaults)
{
    // emplace never replaces an entry: with 3 stored and a default of 1, the 3 stays. The same
    // holds for the kinds below.
    ForEachProperty(defaults, kShaderPropInt,
                    [this](const ShaderProperty& property)
                    { m_Ints.emplace(property.name, *static_cast<const int32_t*>(property.data)); });
    ForEachProperty(defaults, kShaderPropFloat,
                    [this](const ShaderProperty& property) { m_Floats.emplace(property.name, property.GetFloat()); });
    ForEachProperty(defaults, kShaderPropVector,
                    [this](const ShaderProperty& property)
                    {
                        const Vector4f value = property.GetVector();
                        // Companion vectors get no entry among the colours.
                        if (!property.isCompanion)
                            m_Colors.emplace(property.name, ColorRGBAf(value.x, value.y, value.z, value.w));
                    });
    ForEachProperty(defaults, kShaderPropTexture,
                    [&](const ShaderProperty& property)
                    {
                        // Adds the entry without a texture. Whether it is new decides below if the
                        // shader's tiling may be used, since a stored entry must keep its own
                        // scale and offset.
                        const auto [place, isNew] = m_TexEnvs.emplace(property.name, QuarnTexEnv());
                        const FastPropertyName scaleOffset =
                            static_cast<const TexturePropertyValue*>(property.data)->scaleOffset;
                        const ShaderProperty tiling = defaults.FindProperty(scaleOffset, kShaderPropVector);
                        // Without such a vector a new entry keeps the scale of 1 and offset of 0
                        // that it was made with.
                        if (!isNew || !tiling)
                            return;
                        const Vector4f& value = *static_cast<const Vector4f*>(tiling.data);
                        // One vector holds both: (2, 2, 0.5, 0) becomes a scale of (2, 2) and an
                        // offset of (0.5, 0).
                        place->second.m_Scale = {value.x, value.y};
                        place->second.m_Offset = {value.z, value.w};
                    });
}

void QuarnPropertySheet::AssignDefinedPropertiesTo(ShaderPropertySheet& sheet) const
{
    // The lookup includes the kind: a float _Mode left from an earlier shader isn't written to an
    // integer _Mode.
    for (const auto& [name, value] : m_Ints)
        if (sheet.FindProperty(name, kShaderPropInt))
            sheet.SetInt(name, value);
    for (const auto& [name, value] : m_Floats)
        if (sheet.FindProperty(name, kShaderPropFloat))
            sheet.SetFloat(name, value);
    // The sheet has no kind for colours: they are looked up and set as vectors, with r, g, b, a as
    // x, y, z, w.
    for (const auto& [name, value] : m_Colors)
        if (sheet.FindProperty(name, kShaderPropVector))
            sheet.SetVector(name, {value.r, value.g, value.b, value.a});
    for (const auto& [name, value] : m_TexEnvs)
        if (sheet.FindProperty(name, kShaderPropTexture))
            sheet.SetTextureAndScaleOffset(name, value.m_Texture, value.m_Scale, value.m_Offset);
}

void QuarnPropertySheet::AssignMissingTexturesTo(ShaderPropertySheet& sheet) const
{
    for (const auto& [name, value] : m_TexEnvs)
    {
        const void* const binding = sheet.FindProperty(name, kShaderPropTexture).data;
        // Null data means that the sheet has no texture property of this name, so nothing is added
        // to it. A texture that is already bound stays, and scale and offset aren't touched here.
        if (binding && static_cast<const TexturePropertyBinding*>(binding)->textureID == kNoTextureID)
            sheet.SetTexture(name, value.m_Texture);
    }
}
