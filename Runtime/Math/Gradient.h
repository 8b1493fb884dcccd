#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Float4.h"

#include <cstddef>
#include <cstdint>

// A key as scripts have it. Times go from 0 to 1.
struct GradientColorKey
{
    ColorRGBAf color; ///< its alpha does not count
    float time;
};
struct GradientAlphaKey
{
    float alpha;
    float time;
};

/// Four colours, with a register for each channel.
struct ColorRGBAx4
{
    Float4 r, g, b, a;
};

/// A ramp of colours through up to eight keys, with alpha through up to eight keys of its own. Each list has at least
/// two, sorted by time. The default is white.
///
///     ColorRGBAf color = gradient.Evaluate(0.5F);
class Gradient
{
public:
    static constexpr int kMaxKeys = 8;

    enum Mode : uint8_t
    {
        kBlend,
        kFixed, ///< each time has the colour of the next key
        kPerceptualBlend
    };

    static const char* GetTypeString() { return "Gradient"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // Keys beyond the eighth are cut off, and fewer than two become two.
    void SetKeys(const GradientColorKey* colors, size_t colorCount, const GradientAlphaKey* alphas, size_t alphaCount);
    void SetColorKeys(const GradientColorKey* keys, size_t count);
    void SetAlphaKeys(const GradientAlphaKey* keys, size_t count);
    int GetColorKeyCount() const { return m_NumColorKeys; }
    int GetAlphaKeyCount() const { return m_NumAlphaKeys; }
    GradientColorKey GetColorKey(int index) const;
    GradientAlphaKey GetAlphaKey(int index) const;

    Mode GetMode() const { return Mode(m_Mode); }
    void SetMode(Mode mode) { m_Mode = mode; }
    /// The space in which the keys' colours are given: -1 not told, 0 gamma, 1 linear.
    int GetColorSpace() const { return m_ColorSpace; }
    void SetColorSpace(int colorSpace) { m_ColorSpace = int8_t(colorSpace); }

    ColorRGBAx4 Evaluate4(Float4 times) const;
    ColorRGBAf Evaluate(float time) const;

    bool operator==(const Gradient& other) const;

private:
    void RepairColorKeys();
    void RepairAlphaKeys();
    void EvaluateColors(Float4 times, ColorRGBAx4& out) const;
    void EvaluateAlphas(Float4 times, ColorRGBAx4& out) const;

    ColorRGBAf m_Keys[kMaxKeys] = {ColorRGBAf::kWhite, ColorRGBAf::kWhite, ColorRGBAf::kClear, ColorRGBAf::kClear,
                                   ColorRGBAf::kClear, ColorRGBAf::kClear, ColorRGBAf::kClear, ColorRGBAf::kClear};
    uint16_t m_ColorTimes[kMaxKeys] = {0, 65535};
    uint16_t m_AlphaTimes[kMaxKeys] = {0, 65535};
    uint8_t m_NumColorKeys = 2;
    uint8_t m_NumAlphaKeys = 2;
    uint8_t m_Mode = kBlend;
    int8_t m_ColorSpace = -1;
};

template <class TransferFunction>
void Gradient::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    static constexpr const char* kKeys[] = {"key0", "key1", "key2", "key3", "key4", "key5", "key6", "key7"};
    static constexpr const char* kColorTimes[] = {"ctime0", "ctime1", "ctime2", "ctime3",
                                                  "ctime4", "ctime5", "ctime6", "ctime7"};
    static constexpr const char* kAlphaTimes[] = {"atime0", "atime1", "atime2", "atime3",
                                                  "atime4", "atime5", "atime6", "atime7"};
    for (int i = 0; i < kMaxKeys; ++i)
    {
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            ColorRGBA32 color(m_Keys[i]);
            transfer.Transfer(color, kKeys[i], kMetaHidden);
            m_Keys[i] = ColorRGBAf(color);
        }
        else
            transfer.Transfer(m_Keys[i], kKeys[i], kMetaHidden);
    }
    for (int i = 0; i < kMaxKeys; ++i)
        transfer.Transfer(m_ColorTimes[i], kColorTimes[i], kMetaHidden);
    for (int i = 0; i < kMaxKeys; ++i)
        transfer.Transfer(m_AlphaTimes[i], kAlphaTimes[i], kMetaHidden);
    transfer.Transfer(m_Mode, "m_Mode", kMetaHidden);
    transfer.Transfer(m_ColorSpace, "m_ColorSpace", kMetaHidden);
    transfer.Transfer(m_NumColorKeys, "m_NumColorKeys", kMetaHidden);
    transfer.Transfer(m_NumAlphaKeys, "m_NumAlphaKeys", kMetaHidden);
    transfer.Align();
    if constexpr (TransferFunction::kIsReading)
    {
        RepairColorKeys();
        RepairAlphaKeys();
    }
}
