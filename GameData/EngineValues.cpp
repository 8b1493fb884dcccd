/*
 * Builds Field trees for the engine's compound values by nesting the constructors of Field.h; no
 * bytes are written here. Most functions return one Struct whose children stand in storage order,
 * because WriteValue emits children in exactly the order they were added. Reordering a push_back
 * therefore moves data, while names and type strings don't touch the bytes but are what later
 * lookups by name depend on. Parameters that the callers can't give, such as the infinity modes of
 * a curve, get fixed numbers and can be changed afterwards through Field's operators.
 */
#include "GameData/EngineValues.h"

namespace GameData
{

// Pairs parts[i] with values[i], so the list of names also fixes the storage order of the numbers.
template <size_t Count>
static Field Integers(std::string name, std::string type, std::array<const char*, Count> parts,
                      const std::array<int32_t, Count>& values, uint32_t metaFlags = 0)
{
    std::vector<Field> fields;
    for (size_t i = 0; i < Count; ++i)
        fields.push_back(Int(parts[i], values[i]));
    return Struct(std::move(name), std::move(type), std::move(fields), metaFlags);
}

Field Vector2Int(std::string name, std::array<int32_t, 2> value)
{
    return Integers<2>(std::move(name), "int2_storage", {"x", "y"}, value, 0x200000);
}

Field Vector3Int(std::string name, std::array<int32_t, 3> value)
{
    return Integers<3>(std::move(name), "int3_storage", {"x", "y", "z"}, value, 0x200000);
}

Field RectInt(std::string name, std::array<int32_t, 4> value)
{
    return Integers<4>(std::move(name), "RectInt", {"x", "y", "width", "height"}, value);
}

// The order is left, right, top, bottom, not clockwise: {1, 2, 3, 4} puts 2 in m_Right and 3 in
// m_Top.
Field RectOffset(std::string name, std::array<int32_t, 4> leftRightTopBottom)
{
    return Integers<4>(std::move(name), "RectOffset", {"m_Left", "m_Right", "m_Top", "m_Bottom"}, leftRightTopBottom);
}

Field Bounds(std::string name, std::array<float, 3> center, std::array<float, 3> extent)
{
    return Struct(std::move(name), "AABB", {Vector3("m_Center", center), Vector3("m_Extent", extent)});
}

Field BoundsInt(std::string name, std::array<int32_t, 3> position, std::array<int32_t, 3> size)
{
    return Struct(std::move(name), "BoundsInt", {Vector3Int("m_Position", position), Vector3Int("m_Size", size)});
}

Field Matrix4x4(std::string name, const std::array<float, 16>& rows)
{
    std::vector<Field> fields;
    // The first digit of a name is the row, the second the column: i = 6 gives 6 / 4 = 1 and 6 % 4
    // = 2, so "e12".
    for (int i = 0; i < 16; ++i)
        fields.push_back(Float("e" + std::to_string(i / 4) + std::to_string(i % 4), rows[i]));
    return Struct(std::move(name), "Matrix4x4f", std::move(fields));
}

Field SphericalHarmonics(std::string name, const std::array<float, 27>& coefficients)
{
    std::vector<Field> fields;
    // Indices below ten are padded with a space, giving "sh[ 9]" and then "sh[10]". Lookups
    // compare names exactly, so the space is part of the name.
    for (int i = 0; i < 27; ++i)
        fields.push_back(Float((i < 10 ? "sh[ " : "sh[") + std::to_string(i) + "]", coefficients[i]));
    return Struct(std::move(name), "SphericalHarmonicsL2", std::move(fields));
}

// Shares the type name "ColorRGBA" with Color(), which holds four floats. The single packed number
// and version 2 tell this layout from that one.
Field Color32(std::string name, uint32_t rgba)
{
    return Struct(std::move(name), "ColorRGBA", {UInt("rgba", rgba, 1)}).Version(2);
}

Field LayerMask(std::string name, uint32_t mask)
{
    return Struct(std::move(name), "BitField", {UInt("m_Bits", mask, 0x400001)}).Version(2);
}

// The type is "string", but the text lies one level deeper, in the child "id", as decimal digits:
// -5 is stored as "-5". To change it later, assign to ["id"], since this node has no "Array" of
// its own.
Field PropertyName(std::string name, int32_t id)
{
    return Struct(std::move(name), "string", {String("id", std::to_string(id)).Align()});
}

Field AnimationCurve(std::string name, const std::vector<Keyframe>& keys)
{
    // Vector also calls this with a default Keyframe to get the layout of an element, so an empty
    // curve still describes its keys. Keys are stored in the order given; nothing sorts them.
    const auto describe = [](const Keyframe& key)
    {
        return Struct("data", "Keyframe",
                      {Float("time", key.time), Float("value", key.value), Float("inSlope", key.inSlope),
                       Float("outSlope", key.outSlope), Int("weightedMode", key.weightedMode),
                       Float("inWeight", key.inWeight), Float("outWeight", key.outWeight)})
            .Version(3);
    };
    return Struct(std::move(name), "AnimationCurve",
                  {Vector("m_Curve", keys, describe, 1), Int("m_PreInfinity", 2, 1), Int("m_PostInfinity", 2, 1),
                   Int("m_RotationOrder", 4, 1)})
        .Version(2);
}

Field Gradient(std::string name, const GradientKeys& keys)
{
    // Scales a time to 16 bits and drops the fraction: 0.5 * 65535 = 32767.5 becomes 32767. Times
    // must lie from 0 to 1, as larger products don't fit uint16_t. Slots past the end of the list
    // get 0.
    const auto timeOf = [](const auto& list, size_t i)
    { return i < list.size() ? uint16_t(list[i].first * 65535) : uint16_t(0); };

    std::vector<Field> fields;
    for (size_t i = 0; i < 8; ++i)
    {
        // Eight slots are stored however few keys there are. Slot i joins colour i with alpha i
        // only for storage: the two lists may differ in length and have separate times, so the
        // pair needn't belong to one moment.
        const std::array<float, 3> color = i < keys.colors.size() ? keys.colors[i].second : std::array<float, 3>();
        const float alpha = i < keys.alphas.size() ? keys.alphas[i].second : 0;
        fields.push_back(Color("key" + std::to_string(i), {color[0], color[1], color[2], alpha}, 1));
    }
    for (size_t i = 0; i < 8; ++i)
        fields.push_back(UInt16("ctime" + std::to_string(i), timeOf(keys.colors, i), 1));
    for (size_t i = 0; i < 8; ++i)
        fields.push_back(UInt16("atime" + std::to_string(i), timeOf(keys.alphas, i), 1));
    fields.push_back(UInt8("m_Mode", keys.mode, 1));
    fields.push_back(SInt8("m_ColorSpace", -1, 1));
    fields.push_back(UInt8("m_NumColorKeys", uint8_t(keys.colors.size()), 1));
    // Mode, colour space and the two counts take one byte each, four together, so the alignment
    // adds no bytes when the gradient starts at a multiple of 4.
    fields.push_back(UInt8("m_NumAlphaKeys", uint8_t(keys.alphas.size()), 1).Align());
    return Struct(std::move(name), "Gradient", std::move(fields)).Version(2);
}

Field GUIStyle(std::string name, std::string styleName)
{
    std::vector<Field> fields = {String("m_Name", std::move(styleName)).Align()};
    for (const char* state :
         {"m_Normal", "m_Hover", "m_Active", "m_Focused", "m_OnNormal", "m_OnHover", "m_OnActive", "m_OnFocused"})
        fields.push_back(Struct(state, "GUIStyleState",
                                {Reference("m_Background", "Texture2D", {}), Color("m_TextColor", {0, 0, 0, 1})}));
    for (const char* offset : {"m_Border", "m_Margin", "m_Padding", "m_Overflow"})
        fields.push_back(RectOffset(offset, {}));
    fields.push_back(Reference("m_Font", "Font", {}));
    for (const char* number : {"m_FontSize", "m_FontStyle", "m_Alignment"})
        fields.push_back(Int(number, 0));
    fields.push_back(Bool("m_WordWrap", false));
    // Two one-byte flags stand together, and only the second is aligned: 2 bytes and 2 of padding,
    // so that the next integer starts at a multiple of 4. The stretch flags below work alike.
    fields.push_back(Bool("m_RichText", true).Align());
    fields.push_back(Int("m_TextClipping", 0));
    fields.push_back(Int("m_ImagePosition", 0));
    fields.push_back(Vector2("m_ContentOffset", {0, 0}));
    fields.push_back(Float("m_FixedWidth", 0));
    fields.push_back(Float("m_FixedHeight", 0));
    fields.push_back(Bool("m_StretchWidth", true));
    fields.push_back(Bool("m_StretchHeight", false).Align());
    return Struct(std::move(name), "GUIStyle", std::move(fields));
}

} // namespace GameData
