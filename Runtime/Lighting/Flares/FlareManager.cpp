/*
 * Keeps the flares of all light sources and the layers of the cameras that show them, and draws
 * them. Each layer has a visibility for each flare, at the same index as in m_Flares, so adding
 * and deleting must change both lists together. RenderFlares first lets UpdateVisibility fade
 * flares in or out by a ray towards the light, then collects those that can be seen with their
 * place and brightness. DrawFlares writes them into one dynamic vertex buffer for each run of
 * equal textures, where FlareWriter turns an element into a quad.
 */
#include "Runtime/Lighting/Flares/FlareManager.h"

#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraRaycastHelper.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Flares/FlareLayer.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

static ProfilerMarker s_Render("Flare.Render", kProfilerRender);
static ProfilerMarker s_Update("Flare.Update", kProfilerRender);
static const FastPropertyName s_FlareTexture("_FlareTexture");
// The channels must match the members of Vertex below.
static StaticVertexFormat s_Format(1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0);

static LazyStaticObject<FlareManager> s_Manager(kMemManager, "Rendering", "FlareManager");

FlareManager& GetFlareManager()
{
    return *s_Manager;
}

// --- Flares and cameras ---

void FlareManager::UpdateFlare(const Component& owner, const FlareSource& source)
{
    const auto found =
        std::find_if(m_Flares.begin(), m_Flares.end(), [&](const Entry& entry) { return entry.owner == &owner; });
    // A known owner only gets new values. Its visibility stays, so a light that changes from frame
    // to frame doesn't fade in anew.
    if (found != m_Flares.end())
    {
        found->source = source;
        return;
    }
    // New flares start hidden in all layers and fade in from there.
    m_Flares.push_back({&owner, source});
    for (Layer& layer : m_Layers)
        layer.visibility.push_back(0);
}

void FlareManager::DeleteFlare(const Component& owner)
{
    const auto found =
        std::find_if(m_Flares.begin(), m_Flares.end(), [&](const Entry& entry) { return entry.owner == &owner; });
    // Owners without an entry are ignored.
    if (found == m_Flares.end())
        return;
    // The index comes from `found`, so the layers have to be done before the erasing below makes
    // it invalid.
    for (Layer& layer : m_Layers)
        layer.visibility.erase(layer.visibility.begin() + (found - m_Flares.begin()));
    m_Flares.erase(found);
}

FlareManager::Layer* FlareManager::FindLayer(const FlareLayer& layer)
{
    const auto found =
        std::find_if(m_Layers.begin(), m_Layers.end(), [&](const Layer& other) { return other.layer == &layer; });
    // The pointer is good only until m_Layers changes.
    return found != m_Layers.end() ? &*found : nullptr;
}

void FlareManager::AddLayer(const FlareLayer& layer)
{
    // One zero for each flare that is already there keeps the two lists equally long.
    m_Layers.push_back({&layer, dynamic_array<float>(m_Flares.size(), 0, kMemRenderer)});
}

void FlareManager::RemoveLayer(const FlareLayer& layer)
{
    if (Layer* const found = FindLayer(layer))
        m_Layers.erase(found);
}

// --- What is hidden ---

Vector3f FlareManager::Entry::GetPosition() const
{
    const Transform& transform = owner->GetTransform();
    // For a directional source this is the direction in which it shines, not a place. Callers have
    // to check isDirectional before they use it.
    return source.isDirectional ? transform.TransformDirection(Vector3f::kZAxis) : transform.GetPosition();
}

void FlareManager::UpdateVisibility(Layer& layer, Camera& camera) const
{
    const ProfilerMarker::AutoSample sample(s_Update);
    constexpr float kFarAway = 10000;
    const CameraProjectionCache projection = camera.GetProjectionCache(kStereoEyeMono, false);
    const Vector3f eye = camera.GetPosition();
    // The layer's own time is replaced as it is read. A camera that last drew 0.5 seconds ago
    // makes up for all of them, even if this frame took only 0.02.
    const TimeManager& time = GetTimeManager();
    // Frames that weren't rendered count, too.
    const float passed =
        std::max(time.GetDeltaTime(), float(time.GetCurTime() - std::exchange(layer.time, time.GetCurTime())));
    for (size_t i = 0; i < m_Flares.size(); ++i)
    {
        const FlareSource& source = m_Flares[i].source;
        const Vector3f position = m_Flares[i].GetPosition();
        const Vector3f point =
            Camera::WorldToViewportPoint(projection, source.isDirectional ? eye + position : position);
        // The far plane limits only sources that have a place; a direction has no distance.
        const bool isInView = point.x > 0 && point.x < 1 && point.y > 0 && point.y < 1 &&
                              (source.isDirectional || point.z < camera.GetProjectionFar());
        // The ray goes from the eye to the light, hence against the direction in which a
        // directional one shines. For other lights it ends at the light, so that things behind it
        // don't hide it.
        const Ray ray = {eye, source.isDirectional ? -position : position - eye};
        const float distance = source.isDirectional ? kFarAway : Magnitude(ray.direction);
        const float target =
            isInView && !CameraRaycastHelper::IsHidden(camera, ray, distance, source.ignoredLayers) ? 1 : 0;
        // Flares appear twice as fast as they vanish. With a fade speed of 3 and 0.1 seconds the
        // step is 0.3: a visibility of 0.5 rises to 0.8 or falls to 0.35, and stops at 1 or 0.
        const float step = source.fadeSpeed * passed;
        float& visibility = layer.visibility[i];
        visibility = target > visibility ? std::min(visibility + step, 1.0F) : std::max(visibility - step / 2, target);
    }
}

// --- Drawing ---

namespace
{
struct Vertex
{
    Vector3f position;
    ColorRGBA32 color;
    Vector2f texCoord;
};
// 12 bytes of position, 4 of colour and 8 of texture coordinates, without padding.
static_assert(sizeof(Vertex) == 24);

struct VisibleFlare
{
    // References to the manager's data, so a VisibleFlare must not outlive the RenderFlares call
    // that made it.
    const Flare& flare;
    const Texture& texture;
    const FlareSource& source;
    Vector3f center; ///< of the light, as the camera sees it
    float brightness;
};

/// Writes the pictures of a flare, four vertices each.
class FlareWriter
{
public:
    /// `cameraToWorld`: the vertices are to lie in the world, for both eyes. Null: they lie as the camera sees them.
    FlareWriter(const VisibleFlare& flare, const Matrix4x4f* cameraToWorld)
        : m_Flare(flare), m_CameraToWorld(cameraToWorld), m_Direction(flare.center.x, flare.center.y)
    {
        // A light in the very middle has no direction to it. Any will do then, and this one avoids
        // a division by zero.
        const float length = std::hypot(m_Direction.x, m_Direction.y);
        m_Direction = length > 1e-5F ? m_Direction * (1 / length) : Vector2f(1, 0);
    }

    void Write(const FlareElement& element, Vertex* out) const
    {
        constexpr float kSizeOfOne = 0.01F, kDiagonal = 1.4F;
        const Vector3f& light = m_Flare.center;
        // Growing with the depth cancels the perspective: a size of 10 is 5 units at a depth of 50
        // and 10 units at 100, which look the same. The result has the sign of light.z.
        const float size = element.m_Size * light.z * kSizeOfOne * (element.m_Zoom ? m_Flare.brightness : 1);
        // The vector from the centre to a corner. In a turned picture it lies along the line
        // through the middle of the view, and 1.4, about the square root of 2, makes the picture
        // as large as an upright one.
        const Vector2f reach = element.m_Rotate ? m_Direction * (kDiagonal * size) : Vector2f(size, size);
        // A light at (4, 2) puts an element with position 1.5 at (-2, -1). The depth stays that of
        // the light.
        Vector3f center(light.x * (1 - element.m_Position), light.y * (1 - element.m_Position), light.z);
        Vector3f right = Vector3f::kXAxis, up = Vector3f::kYAxis;
        // Half a texel, so that filtering doesn't reach into the neighbouring image.
        const Vector2f edge(m_Flare.texture.GetTexelSizeX() / 2, m_Flare.texture.GetTexelSizeY() / 2);
        Rectf image = m_Flare.flare.GetImageRect(element.m_ImageIndex, edge);
        // Where light.z is negative, so is the size, and the first corner lies at the top right.
        // Mirroring the image gives that corner the image's right side. In the world the pictures
        // face the camera, which already swaps left and right.
        if (m_CameraToWorld)
            TurnToCamera(element.m_Rotate, center, right, up);
        else
            image = Rectf(image.x + image.width, image.y, -image.width, image.height);

        const ColorRGBA32 color = GetColor(element);
        // The same vector turned by a quarter each time. For (1, 1) this gives (-1, -1), (1, -1),
        // (1, 1), (-1, 1).
        const Vector2f corners[] = {{-reach.x, -reach.y}, {reach.y, -reach.x}, {reach.x, reach.y}, {-reach.y, reach.x}};
        // GetImageRect counts from the first row down while the texture coordinate runs the other
        // way: an image from 0.5 to 0.75 gets 0.5 at the first two corners and 0.25 at the others.
        for (int i = 0; i < 4; ++i)
            out[i] = {
                center + right * corners[i].x + up * corners[i].y, color,
                Vector2f(image.x + (i == 1 || i == 2 ? image.width : 0), 1 - (image.y + (i >= 2 ? image.height : 0)))};
    }

private:
    void TurnToCamera(bool isRotating, Vector3f& center, Vector3f& right, Vector3f& up) const
    {
        // The centre must be in the world before the direction to the camera is taken from it.
        center = m_CameraToWorld->MultiplyPoint3(center);
        const Vector3f forward = m_CameraToWorld->GetPosition() - center, cameraUp = m_CameraToWorld->GetAxis(1);
        Matrix3x3f rotation;
        // Turned pictures try the x axis if looking along the y axis gives no rotation. If nothing
        // works, `right` and `up` keep the axes they came with.
        if (!LookRotationToMatrix(forward, isRotating ? Vector3f::kYAxis : cameraUp, rotation) &&
            !LookRotationToMatrix(forward, isRotating ? Vector3f::kXAxis : cameraUp, rotation))
            return;
        right = rotation.GetColumn(0);
        up = rotation.GetColumn(1);
    }

    ColorRGBA32 GetColor(const FlareElement& element) const
    {
        const float brightness = LinearToGammaSpace(m_Flare.brightness);
        ColorRGBAf color = element.m_Color;
        if (element.m_UseLightColor)
            color = color * m_Flare.source.color;
        // Brightness is left out only for elements that use the light's colour and don't fade.
        if (!element.m_UseLightColor || element.m_Fade)
            color = color * brightness;
        // The colours are multiplied as gamma values and only the finished one is converted for
        // linear rendering.
        const ColorRGBA32 shown(color);
        return GetActiveColorSpace() == kLinearColorSpace ? ColorRGBA32(GammaToLinearSpace(ColorRGBAf(shown))) : shown;
    }

    const VisibleFlare& m_Flare;
    const Matrix4x4f* const m_CameraToWorld;
    Vector2f m_Direction; ///< from the middle of the view
};

/// Draws flares that all have the same texture.
void DrawFlares(GfxDevice& device, Material& material, std::span<const VisibleFlare> flares,
                const Matrix4x4f* cameraToWorld)
{
    size_t elementCount = 0;
    for (const VisibleFlare& visible : flares)
        elementCount += visible.flare.GetElements().size();
    // `flares` must not be empty. The texture is set before the pass, so that the pass finds it.
    GetGlobalShaderProperties().sheet.SetTexture(s_FlareTexture, &flares[0].texture);
    const uint32_t channels = material.SetPass(0);
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    // Without elements there is nothing to ask a chunk for, so that is checked before GetChunk.
    if (elementCount == 0 || channels == Material::kCannotBeSet ||
        !vbo.GetChunk(sizeof(Vertex), uint32_t(4 * elementCount), 0, 0, kPrimitiveQuads, chunk))
        return;
    auto* vertices = static_cast<Vertex*>(chunk.vertices);
    for (const VisibleFlare& visible : flares)
        for (const FlareElement& element : visible.flare.GetElements())
        {
            FlareWriter(visible, cameraToWorld).Write(element, vertices);
            vertices += 4;
        }
    // Exactly the number of vertices that the chunk was requested for; the loops above fill all of
    // them.
    vbo.ReleaseChunk(uint32_t(4 * elementCount), 0);
    bool usesDefaultStream;
    VertexDeclaration* const declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);
    vbo.DrawChunk(declaration, usesDefaultStream);
}
} // namespace

void FlareManager::RenderFlares(const FlareLayer& owner, Camera& camera, const Matrix4x4f& worldToCamera)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Render);
    EnsureBuiltinShaderMaterial(GetGraphicsSettings().m_LensFlare.m_Shader, m_Material, 1);
    Material* const material = m_Material;
    Layer* const layer = FindLayer(owner);
    if (!material || !layer || m_Flares.empty())
        return;
    const int64_t frame = GetTimeManager().GetFrameCount();
    // The exchange comes first in the condition, so the frame is noted in any case. With stereo,
    // the second eye finds its own frame there and doesn't fade the flares a second time.
    if (std::exchange(layer->frame, frame) != frame || !camera.GetStereoEnabled()) // once for both eyes
        UpdateVisibility(*layer, camera);

    const RenderSettings& settings = GetRenderSettings();
    // No fog is a density of 0, which makes the factor below 1.
    const float fogDensity = settings.GetUseFog() ? std::max(settings.GetFogDensity(), 0.0F) : 0;
    const float nearPlane = std::max(camera.m_NearClip, camera.GetProjectionNear());
    dynamic_array<VisibleFlare> visible(kMemTempAlloc);
    for (size_t i = 0; i < m_Flares.size(); ++i)
    {
        const FlareSource& source = m_Flares[i].source;
        const Flare* const flare = layer->visibility[i] > 0 ? source.flare : nullptr;
        const Texture* const texture = flare ? flare->GetTexture() : nullptr;
        if (!texture)
            continue;
        const Vector3f position = m_Flares[i].GetPosition();
        // A directional light is placed at twice the distance of the near plane, towards where it
        // comes from, so that it isn't clipped: 0.6 for a near plane at 0.3. Only its direction is
        // transformed, so the camera's position has no influence.
        const Vector3f center = source.isDirectional ? worldToCamera.MultiplyVector3(position * (-2 * nearPlane))
                                                     : worldToCamera.MultiplyPoint3(position);
        // Squared in the exponent below, so the sign of z doesn't matter. A density of 0.01 at a
        // depth of 100 leaves exp(-1), about 0.37 of the brightness.
        const float depth = flare->GetUseFog() ? fogDensity * center.z : 0;
        const float brightness = std::max(source.brightness, 0.0F);
        visible.push_back(
            {*flare, *texture, source, center, brightness * layer->visibility[i] * std::exp(-depth * depth)});
    }
    if (visible.empty())
        return;

    // With stereo the vertices lie in the world and the device keeps its view matrix. Otherwise
    // they are already as the camera sees them, and the view must be the identity.
    const bool isInWorld = camera.GetStereoEnabled();
    const Matrix4x4f view = device.GetViewMatrix(), world = device.GetWorldMatrix();
    Matrix4x4f cameraToWorld;
    Matrix4x4f::Invert3DAffine(worldToCamera, cameraToWorld);
    if (!isInWorld)
        device.SetViewMatrix(Matrix4x4f::identity);
    device.SetWorldMatrix(Matrix4x4f::identity);
    // Neighbours with the same texture are drawn together.
    for (size_t first = 0, end; first < visible.size(); first = end)
    {
        // Textures A, A, B, A take three draws: the order of the flares is kept rather than
        // sorted.
        end = first + 1;
        while (end < visible.size() && &visible[end].texture == &visible[first].texture)
            ++end;
        DrawFlares(device, *material, {&visible[first], end - first}, isInWorld ? &cameraToWorld : nullptr);
    }
    // What is drawn afterwards relies on the matrices that were set before.
    if (!isInWorld)
        device.SetViewMatrix(view);
    device.SetWorldMatrix(world);
}
