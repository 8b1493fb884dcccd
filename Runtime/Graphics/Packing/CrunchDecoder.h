#pragma once

#include "Runtime/Graphics/Packing/HuffmanModel.h"

/// The formats that crunched data unpack to.
enum CrunchFormat : uint8_t
{
    kCrunchDXT1 = 0,
    kCrunchDXT3 = 1, ///< nothing writes it
    kCrunchDXT5 = 2, ///< and four more, for shaders that exchange channels
    kCrunchLastDXT5 = 6,
    kCrunchBC5 = 7,
    kCrunchBC5Swapped = 8,
    kCrunchBC4 = 9,
    kCrunchETC1 = 10,
    kCrunchETC2 = 11,
    kCrunchETC2A = 12
};

/// Unpacks the levels of a crunched texture to the blocks that graphics devices sample. All levels share palettes of
/// colours and patterns, and say for each block which of them it takes. The data stay the caller's, and must outlive
/// the decoder; damaged ones do no harm.
///
///     CrunchDecoder decoder;
///     if (decoder.ReadHeader(data, size) && decoder.ReadPalettes())
///         decoder.DecodeLevel(0, levelOfEachFace, levelSize);
class CrunchDecoder
{
public:
    /// Returns false when the data are not crunched, or not all there.
    bool ReadHeader(const uint8_t* data, size_t size);
    CrunchFormat GetFormat() const { return CrunchFormat(m_Data[18]); }
    uint32_t GetWidth() const { return Get(12, 2); }
    uint32_t GetHeight() const { return Get(14, 2); }
    int GetLevelCount() const { return m_Data[16]; }
    int GetFaceCount() const { return m_Data[17]; }
    /// A number that the writer has noted. In the engine's own data it is 1.
    uint32_t GetUserData() const { return Get(25, 4); }

    bool ReadPalettes();

    /// There must be a place for each face, with room for `roomPerFace` bytes. Rows of blocks are packed tightly.
    bool DecodeLevel(int level, uint8_t* const* faces, size_t roomPerFace);

private:
    /// The values that a block passes to the one below.
    struct Column
    {
        uint8_t reference; // where the block below takes its end colours from
        uint8_t tileKind;  // how the block below is divided, in ETC
        uint16_t color, alpha, secondAlpha;
    };
    struct LevelSize
    {
        uint32_t blocksAcross, blocksDown;
    };

    /// A number in the header: the highest byte comes first.
    uint32_t Get(size_t offset, int byteCount) const;
    bool IsETC() const { return GetFormat() >= kCrunchETC1; }
    /// Returns false when the part lies outside the data.
    bool Open(uint32_t offset, uint32_t size);
    bool OpenPalette(size_t descOffset);

    bool ReadColorEnds(uint32_t count);
    bool ReadColorSelectors(uint32_t count);
    bool ReadAlphaEnds(uint32_t count);
    bool ReadAlphaSelectors(uint32_t count);
    void ReadEACSelectors(const HuffmanModel& model);

    template <bool hasColor, int alphaCount>
    void DecodeDXT(uint8_t* const* faces, LevelSize size);
    template <bool hasAlpha>
    void DecodeETC(uint8_t* const* faces, LevelSize size);

    const uint8_t* m_Data = nullptr;
    uint32_t m_Size = 0;
    CrunchBitReader m_Reader;

    HuffmanModel m_References, m_ColorEndDeltas, m_AlphaEndDeltas, m_ColorSelectorSymbols, m_AlphaSelectorSymbols;

    // Halves of blocks. ETC has two selectors of each kind: for blocks divided from left to right, and from top to
    // bottom.
    dynamic_array<uint32_t> m_ColorEnds, m_ColorSelectors;
    dynamic_array<uint64_t> m_AlphaEnds, m_AlphaSelectors; // the latter in the upper 48 bits
    dynamic_array<Column> m_Columns;
};
