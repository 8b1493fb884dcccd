/*
 * Works out the direct light that falls on a surface point from the scene's lights. LightPoint
 * adds up the color of each light times the part that GetLightPart finds, which depends on the
 * angle, the distance, the shape of the light and whether anything hides it. What hides it is read
 * from a small cube of distances kept for each point. The surface's own color plays no role here,
 * and the sum isn't limited.
 */
#include "Host/Enlighten/Solver/SurfaceLighting.h"

#include "Host/Enlighten/Solver/Environment.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace Enlighten
{
static float Dot(const float (&a)[3], const float (&b)[3])
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

bool Visibility::Reaches(size_t point, const float (&direction)[3], float distance) const
{
    constexpr float kTolerance = 1.01F; // a light on a surface isn't hidden by it
    // Without cubes nothing is hidden.
    if (faceSize == 0)
        return true;
    const size_t texelCount = 6UL * faceSize * faceSize;
    // The cubes lie one after another: with a face size of 4 each has 96 distances, and those of
    // point 2 begin at 192.
    return distance <= distances[point * texelCount + FindCubeTexel(direction, faceSize)] * kTolerance;
}

SceneLight::SceneLight(const InputLight& source) : light(source)
{
    if (source.falloff)
        std::copy_n(source.falloff, kFalloffSize, falloff);
    // The curve has been copied, so the pointer to the caller's table is dropped rather than left
    // to dangle.
    light.falloff = nullptr;
}

namespace
{
/// The way from a point to a light.
struct Ray
{
    Ray(const SurfacePoint& point, const float (&light)[3])
    {
        for (int i = 0; i < 3; ++i)
            direction[i] = light[i] - point.position[i];
        // Avoids a division by zero when the light lies on the point. The direction is then zero,
        // and so is the cosine, which means no light.
        distance = std::max(std::sqrt(Dot(direction, direction)), 1e-6F);
        for (float& component : direction)
            component /= distance;
        cosine = Dot(direction, point.normal);
    }

    float direction[3];
    float distance;
    float cosine;
};

float GetFalloff(const SceneLight& light, float distance)
{
    const float part = distance / light.light.range;
    // Place 15 is at the light and place 1 at the full range, with finer steps nearby. Half the
    // range gives 15 / 4.5 = 3.33, a third of the way from entry 3 to entry 4.
    const float place = 15 / (14 * part * part + 1);
    if (!(place > 0))
        return 0; // no range
    // Leaves room for index + 1, which the interpolation reads.
    const int index = std::min(int(place), SceneLight::kFalloffSize - 2);
    return std::lerp(light.falloff[index], light.falloff[index + 1], place - float(index));
}

float GetConePart(const InputLight& light, const Ray& ray)
{
    const float outer = std::cos(light.coneAngle / 2);
    // The angles are for the full cone, hence the halves. The small gap keeps the divisor below
    // positive when the inner cone is as wide as the outer one.
    const float inner = std::max(std::cos(light.innerConeAngle / 2), outer + 1e-4F);
    // The direction leads to the light, so it is turned round to compare it with the light's own.
    // With cones of 90 and 60 degrees the cosines are 0.707 and 0.866, and a point at 0.8 gets
    // about 0.58.
    return std::clamp((-Dot(ray.direction, light.direction) - outer) / (inner - outer), 0.0F, 1.0F);
}

/// Four parts of the rectangle, each as a small surface.
float GetRectanglePart(const InputLight& light, const SurfacePoint& point, size_t index, const Visibility& visibility)
{
    const float area = light.size[0] * light.size[1] / 4;
    float sum = 0;
    for (int part = 0; part < 4; ++part)
    {
        float position[3];
        // The two bits of `part` choose the sides, which gives the centers of the four quarters: a
        // width of 4 puts them at -1 and 1.
        for (int i = 0; i < 3; ++i)
            position[i] = light.position[i] + light.axes[0][i] * light.size[0] * (part & 1 ? 0.25F : -0.25F) +
                          light.axes[1][i] * light.size[1] * (part & 2 ? 0.25F : -0.25F);
        const Ray ray(point, position);
        const float cosineThere = -Dot(ray.direction, light.direction);
        // Each quarter is tested for itself, so a light that is partly hidden still gives some
        // light. The area in the divisor keeps a quarter's share below 1 when the point is very
        // close.
        if (ray.cosine > 0 && cosineThere > 0 && visibility.Reaches(index, ray.direction, ray.distance))
            sum += ray.cosine * cosineThere * area / (std::numbers::pi_v<float> * ray.distance * ray.distance + area);
    }
    return sum;
}

float GetLightPart(const SceneLight& sceneLight, const SurfacePoint& point, size_t index, const Visibility& visibility)
{
    const InputLight& light = sceneLight.light;
    if (light.kind == kRectangleLight)
        return GetRectanglePart(light, point, index, visibility);
    if (light.kind == kDirectionalLight)
    {
        const float toLight[3] = {-light.direction[0], -light.direction[1], -light.direction[2]};
        const float cosine = Dot(toLight, point.normal);
        // At an infinite distance, any finite distance in the cube hides the light.
        return cosine > 0 && visibility.Reaches(index, toLight, std::numeric_limits<float>::infinity()) ? cosine : 0;
    }
    const Ray ray(point, light.position);
    float part = ray.cosine > 0 ? ray.cosine * GetFalloff(sceneLight, ray.distance) : 0;
    if (light.kind == kSpotLight)
        part *= GetConePart(light, ray);
    // Looked up last, so that a light which gives nothing anyway costs no search.
    return part > 0 && visibility.Reaches(index, ray.direction, ray.distance) ? part : 0;
}
} // namespace

Color LightPoint(const SurfacePoint& point, size_t index, const Visibility& visibility,
                 std::span<const SceneLight> lights)
{
    Color sum = {};
    for (const SceneLight& light : lights)
    {
        const float(&color)[3] = light.light.color;
        sum += Color{color[0], color[1], color[2], 0} * GetLightPart(light, point, index, visibility);
    }
    return sum;
}
} // namespace Enlighten
