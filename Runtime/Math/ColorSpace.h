#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Float4.h"

// Colours are gamma (with the sRGB curve, as screens and most images have them) or linear (as light adds up). Alpha is
// linear always. Which space a project renders in: GetActiveColorSpace.

float GammaToLinearSpace(float channel);
/// Goes straight on below 0, where GammaToLinearSpace stops. It is for factors and other numbers that may be negative.
float SignedGammaToLinearSpace(float channel);
float LinearToGammaSpace(float channel);
ColorRGBAf GammaToLinearSpace(const ColorRGBAf& color);
/// Channels up to 1 come out in steps of 1/255.
Float4 LinearToGammaSpace4(Float4 channels);

/// Four colours, with a register for each channel.
struct ColorRGBx4
{
    Float4 r, g, b;
};
/// Converts four colours to gamma space, in bytes.
void LinearToSRGB8x4(const ColorRGBx4& linear, Float4 alpha, ColorRGBA32 (&out)[4]);

/// Mixes two colours as the eye would, at four places from 0 to 1.
ColorRGBx4 OklabBlend4(const ColorRGBAf& from, const ColorRGBAf& to, Float4 t, bool areLinear);

/// A colour prepared for many such blends: the cube roots of what the eye's three kinds of cones get.
struct CubeRootLMS
{
    float l, m, s, alpha;
};
CubeRootLMS ColorToCubeRootLMS(const ColorRGBAf& gammaColor);
void BlendCubeRootLMS4(const CubeRootLMS& from, const CubeRootLMS& to, Float4 t, ColorRGBA32 (&out)[4]);

/// The light of a glowing body, from 1000 to 40000 kelvin.
ColorRGBAf CorrelatedColorTemperatureToRGB(float kelvin);

/// "#F80", "#FF8800", either with alpha at the end, or the name of a colour. When it is none of these, the colour
/// becomes white, and this returns false.
bool ParseHtmlColor(core::string_ref text, ColorRGBA32& color);
