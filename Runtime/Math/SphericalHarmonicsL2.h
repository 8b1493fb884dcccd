#pragma once

#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector4f.h"

/// Light from all directions, in nine coefficients for each of red, green and blue.
///
///     SphericalHarmonicsL2 probe;
///     probe.AddAmbient(sky);
///     probe.AddDirectionalLight(-sunDirection, sun);
///     probe.Evaluate(&normal, 1, &color);
struct SphericalHarmonicsL2
{
    static constexpr int kCoefficientCount = 9; // of one channel
    static constexpr int kShaderVectorCount = 7;

    static const char* GetTypeString() { return "SphericalHarmonicsL2"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        static constexpr const char* kNames[] = {"sh[ 0]", "sh[ 1]", "sh[ 2]", "sh[ 3]", "sh[ 4]", "sh[ 5]", "sh[ 6]",
                                                 "sh[ 7]", "sh[ 8]", "sh[ 9]", "sh[10]", "sh[11]", "sh[12]", "sh[13]",
                                                 "sh[14]", "sh[15]", "sh[16]", "sh[17]", "sh[18]", "sh[19]", "sh[20]",
                                                 "sh[21]", "sh[22]", "sh[23]", "sh[24]", "sh[25]", "sh[26]"};
        for (int i = 0; i < 27; ++i)
            transfer.Transfer(sh[i], kNames[i]);
    }

    void SetZero() { *this = SphericalHarmonicsL2(); }
    void Add(const SphericalHarmonicsL2& other) { AddWeighted(other, 1.0F); }
    void AddWeighted(const SphericalHarmonicsL2& other, float weight);

    // Alpha does not count.

    void AddAmbient(const ColorRGBAf& color);
    /// The direction is the one towards the light, of length 1.
    void AddDirectionalLight(const Vector3f& direction, const ColorRGBAf& color);

    /// Adds the light from a part of the surroundings: its brightness times its size, which is 4 pi for everything.
    void AddRadiance(const Vector3f& direction, const ColorRGBAf& color);

    /// Gives the light that falls on a surface that faces the direction. Alpha becomes 1.
    void Evaluate(const Vector3f* directions, int count, Vector4f* colors) const;

    /// Gives the values as shaders have them: the vectors from "quarn_SHAr" to "quarn_SHC".
    void GetShaderConstants(Vector4f (&out)[kShaderVectorCount]) const;

    float sh[27] = {}; // all of red, then green, then blue
};
