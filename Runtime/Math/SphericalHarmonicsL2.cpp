#include "Runtime/Math/SphericalHarmonicsL2.h"

#include "Runtime/Math/Float4.h"

void SphericalHarmonicsL2::AddWeighted(const SphericalHarmonicsL2& other, float weight)
{
    for (int i = 0; i < 27; ++i)
        sh[i] += other.sh[i] * weight;
}

void SphericalHarmonicsL2::AddAmbient(const ColorRGBAf& color)
{
    sh[0] += color.r;
    sh[kCoefficientCount] += color.g;
    sh[2 * kCoefficientCount] += color.b;
}

void SphericalHarmonicsL2::AddRadiance(const Vector3f& direction, const ColorRGBAf& color)
{
    const auto [x, y, z] = direction;
    // The basis functions, each with its part in the light that a matt surface reflects.
    const float basis[kCoefficientCount] = {
        0.282094806F * 0.282094777F,
        0.488602519F * -y * -0.325734973F,
        0.488602519F * z * 0.325734973F,
        0.488602519F * -x * -0.325734973F,
        1.09254849F * x * y * 0.273137093F,
        1.09254849F * -y * z * -0.273137093F,
        0.946174681F * (z * z - 1.0F / 3.0F) * 0.0788478926F,
        1.09254849F * -x * z * -0.273137093F,
        0.546274245F * (x * x - y * y) * 0.13656854F,
    };
    for (int channel = 0; channel < 3; ++channel)
        for (int i = 0; i < kCoefficientCount; ++i)
            sh[channel * kCoefficientCount + i] += color.GetPtr()[channel] * basis[i];
}

void SphericalHarmonicsL2::AddDirectionalLight(const Vector3f& direction, const ColorRGBAf& color)
{
    constexpr float kNormalization = 2.95679307F; // a white light makes a surface that faces it white
    AddRadiance(direction, color * kNormalization);
}

void SphericalHarmonicsL2::Evaluate(const Vector3f* directions, int count, Vector4f* colors) const
{
    Float4 c[kCoefficientCount]; // red, green and blue side by side
    for (int i = 0; i < kCoefficientCount; ++i)
        c[i] = Float4{sh[i], sh[i + kCoefficientCount], sh[i + 2 * kCoefficientCount], 0.0F};
    const Float4 constant = c[0] - c[6] + Float4{0.0F, 0.0F, 0.0F, 1.0F};
    for (int i = 0; i < count; ++i)
    {
        const auto [x, y, z] = directions[i];
        const Float4 color = constant + c[3] * x + c[1] * y + c[2] * z + c[4] * (x * y) + c[5] * (y * z) +
                             c[6] * (3.0F * z * z) + c[7] * (z * x) + c[8] * (x * x - y * y);
        StoreFloat4(colors[i].GetPtr(), color);
    }
}

void SphericalHarmonicsL2::GetShaderConstants(Vector4f (&out)[kShaderVectorCount]) const
{
    for (int channel = 0; channel < 3; ++channel)
    {
        const float* c = sh + channel * kCoefficientCount;
        out[channel] = Vector4f(c[3], c[1], c[2], c[0] - c[6]);
        out[3 + channel] = Vector4f(c[4], c[5], 3.0F * c[6], c[7]);
        out[6][channel] = c[8];
    }
    out[6].w = 1.0F;
}
