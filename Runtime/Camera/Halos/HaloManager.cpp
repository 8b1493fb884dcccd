#include "Runtime/Camera/Halos/HaloManager.h"

#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/GeometryBatch.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static StaticVertexFormat s_Format(1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0);

// --- The halos ---

static LazyStaticObject<HaloManager> s_Manager(kMemManager, "Rendering", "HaloManager");

HaloManager& GetHaloManager()
{
    return *s_Manager;
}

void HaloManager::UpdateHalo(const Component& owner, ColorRGBA32 color, float size)
{
    const auto found =
        std::find_if(m_Halos.begin(), m_Halos.end(), [&](const Entry& entry) { return entry.owner == &owner; });
    (found == m_Halos.end() ? m_Halos.emplace_back() : *found) = {&owner, color, size};
}

void HaloManager::RemoveHalo(const Component& owner)
{
    erase_if(m_Halos, [&](const Entry& entry) { return entry.owner == &owner; });
}

// --- Their geometry: eight triangles around the middle, as a strip, which goes on with the next halo ---

namespace
{
constexpr uint32_t kVerticesPerHalo = 21;

struct Vertex
{
    Vector3f position;
    ColorRGBA32 color;
    Vector2f texCoord;
};
static_assert(sizeof(Vertex) == 24);

struct VisibleHalo
{
    Vector3f position; ///< in the world
    Vector3f viewPosition;
    ColorRGBA32 color;
    float size;
};

struct HaloView
{
    Vector3f cameraPosition;
    bool isInWorld; ///< else the vertices are as the camera sees them
};

ColorRGBA32 GetFadedColor(const VisibleHalo& halo)
{
    constexpr float kFullDistance = 2; // in sizes
    ColorRGBA32 color = halo.color;
    const float distance = -halo.viewPosition.z;
    if (distance < kFullDistance * halo.size)
    {
        const auto strength = uint32_t(255 * (distance / halo.size - 1) + 0.5F);
        for (uint8_t* channel : {&color.r, &color.g, &color.b, &color.a})
            *channel = uint8_t(*channel * strength >> 8);
    }
    return GetActiveColorSpace() == kLinearColorSpace ? ColorRGBA32(GammaToLinearSpace(ColorRGBAf(color))) : color;
}

void WriteHalo(const HaloView& view, const VisibleHalo& halo, Vertex* out)
{
    constexpr Vector2f kRim[] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}};
    constexpr float kBulge = 0.333F; // the middle comes towards the camera
    Vector3f middle = halo.viewPosition, right = Vector3f::kXAxis, up = Vector3f::kYAxis, towards = Vector3f::kZAxis;
    if (view.isInWorld)
    {
        middle = halo.position;
        towards = NormalizeSafe(view.cameraPosition - middle, Vector3f::kZAxis);
        right = NormalizeSafe(Cross(Vector3f::kYAxis, towards), Vector3f::kXAxis);
        up = Cross(towards, right);
    }
    const ColorRGBA32 color = GetFadedColor(halo);
    const Vertex center = {middle + towards * (kBulge * halo.size), color, Vector2f(0.5F, 0.5F)};
    *out++ = center;
    for (const Vector2f& corner : kRim)
    {
        *out++ = center;
        *out++ = {middle + right * (corner.x * halo.size) + up * (corner.y * halo.size), color,
                  Vector2f(corner.x / 2 + 0.5F, corner.y / 2 + 0.5F)};
    }
    *out++ = center;
    *out++ = center;
}

void WriteHalos(const HaloView& view, const VisibleHalo* halos, const GeometryBatchPart& part)
{
    auto* vertices = static_cast<Vertex*>(part.vertices);
    for (uint32_t i = part.firstItem; i < part.endItem; ++i, vertices += kVerticesPerHalo)
        WriteHalo(view, halos[i], vertices);
}
} // namespace

// --- Drawing ---

void HaloManager::RenderHalos(const Matrix4x4f& worldToCamera)
{
    EnsureBuiltinShaderMaterial(GetGraphicsSettings().m_LightHalo.m_Shader, m_Material, 1);
    Material* material = m_Material;
    Camera* camera = GetRenderManager().GetCurrentCamera();
    if (!material || !camera)
        return;
    dynamic_array<VisibleHalo> visible(kMemTempAlloc);
    for (const Entry& entry : m_Halos)
    {
        const GameObject& gameObject = entry.owner->GetGameObject();
        const Vector3f position = gameObject.GetTransform()->GetPosition();
        const Vector3f viewPosition = worldToCamera.MultiplyPoint3(position);
        if (viewPosition.z <= -entry.size && (camera->m_CullingMask.m_Bits >> gameObject.GetLayer() & 1))
            visible.push_back({position, viewPosition, entry.color, entry.size});
    }
    if (visible.empty())
        return;

    GfxDevice& device = *GetGfxDevice();
    const bool isInWorld = camera->GetStereoEnabled();
    GeometryBatch<VisibleHalo, HaloView> batch(kPrimitiveTriangleStrip, sizeof(Vertex), uint32_t(visible.size()),
                                               {camera->GetPosition(), isInWorld});
    for (const VisibleHalo& halo : visible)
        batch.Add(halo, kVerticesPerHalo, 0);
    batch.Schedule(device, &WriteHalos);

    const Matrix4x4f view = device.GetViewMatrix(), world = device.GetWorldMatrix();
    if (!isInWorld)
        device.SetViewMatrix(Matrix4x4f::identity);
    device.SetWorldMatrix(Matrix4x4f::identity);
    const uint32_t channels = material->SetPass(0);
    if (channels != Material::kCannotBeSet)
    {
        bool usesDefaultStream;
        VertexDeclaration* declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);
        batch.Draw(device, declaration, usesDefaultStream);
    }
    if (!isInWorld)
        device.SetViewMatrix(view);
    device.SetWorldMatrix(world);
}
