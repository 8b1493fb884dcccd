#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"

/// The key by which a character is found. One letter may be there in several sizes and styles.
struct CharacterKey
{
    uint32_t index; ///< the character's code minus the font's offset
    int32_t size;
    uint32_t style;
    float scale;

    bool operator==(const CharacterKey&) const = default;
};

/// A character as a font has it.
struct CharacterInfo
{
    static constexpr uint32_t kNoIndex = ~0u; ///< the character's place in the font's list is its index

    static const char* GetTypeString() { return "CharacterInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(index, "index");
        transfer.Transfer(uv, "uv");
        transfer.Transfer(vert, "vert");
        transfer.Transfer(advance, "advance");
        if (!transfer.IsCurrentVersion())
            advance = vert.width;
        transfer.Transfer(flipped, "flipped");
        transfer.Align();
    }

    CharacterKey GetKey() const { return {index, size, style, scale}; }

    uint32_t index = kNoIndex;
    Rectf uv = {0.0F, 0.0F, 0.0F, 0.0F};   ///< where it lies in the texture
    Rectf vert = {0.0F, 0.0F, 0.0F, 0.0F}; ///< from the pen, in pixels. y goes up: the height is negative.
    float advance = 0.0F;                  ///< how far the pen moves on
    int32_t size = 0;
    uint32_t style = 0;
    float scale = 1.0F;
    uint32_t lastUsedFrame = 0; ///< as TimeManager counts rendered frames
    bool flipped = false;       ///< it lies on its side in the texture
};

/// Characters by their keys.
class CharacterSet
{
public:
    explicit CharacterSet(MemLabelId label) : m_Characters(label) {}

    /// Returns null if the set lacks the character.
    CharacterInfo* Find(const CharacterKey& key)
    {
        // Texts use few different letters, so the last ones are likely to be asked for again.
        uint32_t& recent = m_Recent[key.index % kRecentCount];
        if (recent >= m_Characters.size() || m_Characters[recent].GetKey() != key)
        {
            const size_t place = FindPlace(key);
            if (place == m_Characters.size() || m_Characters[place].GetKey() != key)
                return nullptr;
            recent = uint32_t(place);
        }
        return &m_Characters[recent];
    }
    /// Inserts a character, unless it is there already.
    void Insert(const CharacterInfo& character);
    void Clear() { m_Characters.clear(); }

    const CharacterInfo* begin() const { return m_Characters.begin(); }
    const CharacterInfo* end() const { return m_Characters.end(); }

    static bool IsBefore(const CharacterKey& a, const CharacterKey& b);

private:
    static constexpr uint32_t kRecentCount = 128;

    size_t FindPlace(const CharacterKey& key) const;

    dynamic_array<CharacterInfo> m_Characters;
    uint32_t m_Recent[kRecentCount] = {}; // where a letter was found last
};
