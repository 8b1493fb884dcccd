#include "Runtime/Graphics/Billboards/BillboardAsset.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Billboards/BillboardCamera.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <numbers>

template <class TransferFunction>
void BillboardAsset::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    BillboardData& data = TransferFunction::kIsReading ? ChangeData() : *m_Data;
    transfer.Transfer(data.width, "width");
    transfer.Transfer(data.bottom, "bottom");
    transfer.Transfer(data.height, "height");
    transfer.Transfer(data.imageTexCoords, "imageTexCoords");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        // Today images that lie on their side have negative sizes.
        dynamic_array<uint8_t> rotated(kMemTempAlloc);
        transfer.Transfer(rotated, "rotated");
        for (size_t i = 0; i < std::min(rotated.size(), data.imageTexCoords.size()); ++i)
            if (Vector4f& image = data.imageTexCoords[i]; rotated[i])
                image = {image.x, image.y, -image.z, -image.w};
    }
    transfer.Transfer(data.vertices, "vertices");
    transfer.Align();
    transfer.Transfer(data.indices, "indices");
    transfer.Align();
    transfer.Transfer(m_Material, "material");
}
IMPLEMENT_OBJECT_TRANSFER(BillboardAsset)
REGISTER_NATIVE_CLASS(BillboardAsset, "Core")

// --- Data ---

BillboardData::BillboardData(MemLabelId label)
    : SharedObject(label), imageTexCoords(label), vertices(label), indices(label)
{
}

BillboardData::BillboardData(const BillboardData& other, MemLabelId label) : BillboardData(label)
{
    width = other.width;
    height = other.height;
    bottom = other.bottom;
    imageTexCoords = other.imageTexCoords;
    vertices = other.vertices;
    indices = other.indices;
}

void BillboardData::SetShaderProperties(ShaderPropertySheet& properties) const
{
    static const FastPropertyName s_Info("quarn_BillboardInfo");
    static const FastPropertyName s_Size("quarn_BillboardSize");
    static const FastPropertyName s_Images("quarn_BillboardImageTexCoords");
    const auto imageCount = float(imageTexCoords.size());
    properties.SetVector(s_Info, Vector4f(imageCount, imageCount / (2 * std::numbers::pi_v<float>), 0, 0));
    properties.SetVector(s_Size, Vector4f(width, height, bottom, 0));
    if (!imageTexCoords.empty())
        properties.SetArray(s_Images, kShaderPropVector, imageTexCoords.data(), uint32_t(imageTexCoords.size()));
}

BillboardAsset::BillboardAsset(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode), m_Data(NewWithLabel<BillboardData>(label, label))
{
}

BillboardAsset::~BillboardAsset()
{
    m_Data->Release();
}

BillboardData& BillboardAsset::ChangeData()
{
    if (!m_Data->IsOnlyReference())
    {
        auto* copy = NewWithLabel<BillboardData>(GetMemoryLabel(), *m_Data, GetMemoryLabel());
        m_Data->Release();
        m_Data = copy;
    }
    return *m_Data;
}

void BillboardAsset::Reset()
{
    Super::Reset();
    m_Data->Release();
    m_Data = NewWithLabel<BillboardData>(GetMemoryLabel(), GetMemoryLabel());
}

void BillboardAsset::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    TellUsers();
}

void BillboardAsset::MainThreadCleanup()
{
    while (BillboardRenderer* renderer = m_Users.GetFirst())
        renderer->OnAssetDestroyed();
    Super::MainThreadCleanup();
}

void BillboardAsset::TellUsers()
{
    for (BillboardRenderer& renderer : m_Users)
        renderer.OnAssetChanged();
}

AABB BillboardAsset::GetBounds() const
{
    return AABB({0, m_Data->bottom + m_Data->height / 2, 0},
                {m_Data->width / 2, m_Data->height / 2, m_Data->width / 2});
}

void BillboardAsset::SetSize(float BillboardData::*size, float value)
{
    if (m_Data->*size == value)
        return;
    ChangeData().*size = value;
    ReportObjectChanged(this);
    TellUsers();
}

template <class T>
void BillboardAsset::Set(dynamic_array<T> BillboardData::*list, std::span<const T> values)
{
    (ChangeData().*list).assign(values.data(), values.data() + values.size());
    ReportObjectChanged(this);
}
template void BillboardAsset::Set(dynamic_array<Vector4f> BillboardData::*, std::span<const Vector4f>);
template void BillboardAsset::Set(dynamic_array<Vector2f> BillboardData::*, std::span<const Vector2f>);
template void BillboardAsset::Set(dynamic_array<uint16_t> BillboardData::*, std::span<const uint16_t>);

void BillboardAsset::SetMaterial(PPtr<Material> material)
{
    if (std::exchange(m_Material, material) != material)
        ReportObjectChanged(this);
}

void BillboardAsset::MakeMaterialProperties(ShaderPropertySheet& properties, Camera& camera) const
{
    static const FastPropertyName s_Tangent("quarn_BillboardTangent");
    static const FastPropertyName s_Normal("quarn_BillboardNormal");
    static const FastPropertyName s_CameraParams("quarn_BillboardCameraParams");
    properties.Clear();
    m_Data->SetShaderProperties(properties);
    const BillboardCameraVectors vectors = CalculateBillboardCameraVectors(camera.GetWorldToCameraMatrix());
    properties.SetVector(s_Tangent, Vector4f(vectors.tangent, 0));
    properties.SetVector(s_Normal, Vector4f(vectors.normal, 0));
    properties.SetVector(s_CameraParams, Vector4f(camera.GetPosition(), vectors.yaw));
    properties.ComputeHashes();
}
