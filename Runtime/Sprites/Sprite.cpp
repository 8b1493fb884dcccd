#include "Runtime/Sprites/Sprite.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GenerationalIndexList.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/Outline/GenerateSpriteOutline.h"
#include "Runtime/Sprites/SpriteAtlasManager.h"

#include <algorithm>
#include <cmath>
#include <utility>

template <class TransferFunction>
void Sprite::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Rect, "m_Rect");
    transfer.Transfer(m_Offset, "m_Offset");
    transfer.Transfer(m_Border, "m_Border");
    transfer.Transfer(m_PixelsToUnits, "m_PixelsToUnits");
    transfer.Transfer(m_Pivot, "m_Pivot");
    transfer.Transfer(m_Extrude, "m_Extrude");
    transfer.Transfer(m_IsPolygon, "m_IsPolygon");
    transfer.Align();
    transfer.Transfer(m_RenderDataKey, "m_RenderDataKey");
    transfer.Transfer(m_AtlasTags, "m_AtlasTags");
    transfer.Transfer(m_SpriteAtlas, "m_SpriteAtlas");
    transfer.Align();
    transfer.Transfer(m_RD, "m_RD");
    if constexpr (TransferFunction::kIsReading)
        if (!m_RD.NormalizeStoredMesh())
            LogErrorObject(GetInstanceID(), "The stored triangles of sprite '%s' are damaged. It stays empty.",
                           GetName());
    transfer.Align();
    transfer.Transfer(m_PhysicsShape, "m_PhysicsShape");
    transfer.Transfer(m_Bones, "m_Bones");
}
IMPLEMENT_OBJECT_TRANSFER(Sprite)
REGISTER_NATIVE_CLASS(Sprite, "Core")

static LazyStaticObject<GenerationalIndexList> s_SpriteIDs(kMemSprites, "Rendering", "SpriteIDGenerator");

// --- Life ---

Sprite::Sprite(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

Sprite::~Sprite() = default;

void Sprite::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    RefreshAtlasRenderData(!(mode & kAwakeInstantiated));
    if (m_SpriteID == 0)
        m_SpriteID = s_SpriteIDs->Allocate();
}

static uint32_t s_DestroyedCount;

uint32_t Sprite::GetDestroyedCount()
{
    return s_DestroyedCount;
}

void Sprite::MainThreadCleanup()
{
    ++s_DestroyedCount;
    m_Listeners.Append(m_UntoldListeners);
    while (!m_Listeners.IsEmpty())
    {
        SpriteListener& listener = *m_Listeners.GetFirst();
        listener.LeaveSprite();
        listener.OnSpriteDestroyed();
    }
    m_RD.ReleaseGPUBuffers();
    if (m_SpriteID != 0)
        s_SpriteIDs->Free(std::exchange(m_SpriteID, 0));
    Super::MainThreadCleanup();
}

void Sprite::NotifyListeners()
{
    const int32_t instanceID = GetInstanceID();
    m_Listeners.Append(m_UntoldListeners); // a change within a change: all hear of this one
    m_UntoldListeners.Append(m_Listeners);
    while (!m_UntoldListeners.IsEmpty())
    {
        SpriteListener& listener = *m_UntoldListeners.GetFirst();
        m_Listeners.PushBack(listener.m_SpriteNode);
        listener.OnSpriteChanged();
        if (FindLoaded(instanceID) != this)
            return; // somebody has destroyed it
    }
}

// --- Making it ---

void Sprite::SetPlace(const Rectf& rect, const Vector2f& pivot, float pixelsToUnits)
{
    m_Rect = rect;
    m_Pivot = pivot;
    m_Offset = Vector2f((pivot.x * rect.width + rect.x) - (rect.width * 0.5F + rect.x),
                        (pivot.y * rect.height + rect.y) - (rect.height * 0.5F + rect.y));
    if (pixelsToUnits > 0)
        m_PixelsToUnits = pixelsToUnits;
}

void Sprite::Initialize(const SpriteDescription& description)
{
    const Texture2D* texture = description.texture;
    const Rectf& rect = description.rect;
    float pixelsToUnits = description.pixelsToUnits;
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    if (texture && settings && settings->mipStripping)
        pixelsToUnits = std::ldexp(pixelsToUnits, -texture->GetMipsStripped());
    SetPlace(rect, description.pivot, pixelsToUnits);
    m_Extrude = description.extrude;
    m_Border = description.border;
    m_IsPolygon = description.isPolygon;
    m_RD.texture = description.texture;

    constexpr float kSmallestTightSize = 32; // below it, tracing isn't worth while
    const bool isReadable = texture && texture->GetSharedTextureData();
    const bool hasOutline = description.outline && !description.outline->empty();
    const bool isLarge = hasOutline || (rect.width >= kSmallestTightSize && rect.height >= kSmallestTightSize);
    const bool isTraced = (description.hasTightMesh && isLarge && isReadable) || m_IsPolygon;
    if (isTraced)
    {
        m_RD.textureRect = m_RD.GenerateTightMesh(
            m_Rect, m_Offset, m_PixelsToUnits,
            {description.extrude, description.isPolygon, description.outline, description.detail});
        m_RD.textureRect.x += rect.x;
        m_RD.textureRect.y += rect.y;
    }
    else
    {
        m_RD.GenerateFullRectMesh(m_Rect, m_Offset, m_PixelsToUnits);
        m_RD.textureRect = m_Rect;
    }
    m_RD.SetSetting(SpriteAtlasData::kTightMesh, isTraced || description.hasTightMesh);
    m_RD.textureRectOffset = m_RD.textureRect.GetPosition() - rect.GetPosition();
    if (description.secondaryTextures)
        m_RD.secondaryTextures = *description.secondaryTextures;

    if (description.physicsShapes && !description.physicsShapes->empty())
    {
        m_PhysicsShape = *description.physicsShapes;
        for (Path2D& shape : m_PhysicsShape)
            for (Vector2f& point : shape)
                point = (point - m_Offset) * (1 / m_PixelsToUnits);
    }
    else if (description.generatesPhysicsShape)
    {
        m_PhysicsShape.clear();
        if (isReadable || m_IsPolygon)
            GeneratePhysicsShape(kPhysicsAlphaTolerance, true, m_PhysicsShape, 0, kPhysicsDetail);
    }
}

void Sprite::InitializeWithoutTexture(const Rectf& rect, const Vector2f& pivot, PPtr<Texture2D> texture,
                                      float pixelsToUnits)
{
    SetPlace(rect, pivot, pixelsToUnits);
    m_RD.texture = texture;
    m_RD.SetSetting(SpriteAtlasData::kTightMesh, true);
    m_RD.SetSetting(SpriteAtlasData::kTextureless, texture.IsNull());
    SharedMeshData& mesh = m_RD.UnshareMeshData();
    mesh.subMeshes.clear();
    mesh.subMeshes.emplace_back();
    m_RD.SetDirty();
    AwakeFromLoad(kAwakeInstantiated);
}

ShaderPropertySheet& Sprite::ShareProperties(const ShaderPropertySheet& properties)
{
    const ShaderPropertySheet* const last = m_SharedProperties.Get();
    if (!last || last->GetValueHash() != properties.GetValueHash() ||
        last->GetLayoutHash() != properties.GetLayoutHash())
    {
        m_SharedProperties = Adopt(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
        m_SharedProperties->CopyPropertiesFrom(properties);
    }
    return *m_SharedProperties;
}

// --- What it shows ---

AABB Sprite::GetBounds(bool flipX, bool flipY, bool flipIndependent) const
{
    constexpr float kHalfDepth = 0.1F;
    const Vector2f size = GetSizeInUnits();
    Vector2f reach(0.5F, 0.5F), center = m_Offset / -m_PixelsToUnits;
    if (flipIndependent)
    {
        reach += Vector2f(std::abs(m_Pivot.x - 0.5F), std::abs(m_Pivot.y - 0.5F));
        center = Vector2f::kZero;
    }
    if (flipX)
        center.x = -center.x;
    if (flipY)
        center.y = -center.y;
    return AABB(Vector3f(center.x, center.y, 0),
                Vector3f(std::abs(size.x * reach.x), std::abs(size.y * reach.y), kHalfDepth));
}

Vector4f Sprite::GetPadding() const
{
    const Vector2f& offset = m_RD.textureRectOffset;
    return Vector4f(offset.x, offset.y, m_Rect.width - (m_RD.textureRect.width + offset.x),
                    m_Rect.height - (m_RD.textureRect.height + offset.y));
}

/// The texture coordinates of a rectangle's corners, which are in pixels.
static Vector4f GetCornerUVs(const SpriteRenderData& data, const Vector2f& min, const Vector2f& max)
{
    const Texture2D* texture = data.texture;
    if (!texture)
        return Vector4f(0, 0, 1, 1);
    const Vector2f scale = Vector2f(texture->GetTexelSizeX(), texture->GetTexelSizeY()) * data.downscaleMultiplier;
    return Vector4f(min.x * scale.x, min.y * scale.y, max.x * scale.x, max.y * scale.y);
}

Vector4f Sprite::GetOuterUVs() const
{
    const Texture2D* texture = m_RD.texture;
    const Vector2f inset = texture ? GetUVInset(*texture) : Vector2f::kZero;
    const Rectf& rect = m_RD.textureRect;
    return GetCornerUVs(m_RD, rect.GetPosition(), rect.GetPosition() + rect.GetSize()) +
           Vector4f(inset.x, inset.y, -inset.x, -inset.y);
}

Vector4f Sprite::GetInnerUVs() const
{
    const Vector2f origin = m_RD.textureRect.GetPosition() - m_RD.textureRectOffset;
    Vector4f uvs = GetCornerUVs(m_RD, origin + Vector2f(m_Border.x, m_Border.y),
                                origin + m_Rect.GetSize() - Vector2f(m_Border.z, m_Border.w));
    // Edges without a border are those of the picture. A whole texture may be repeated by its own coordinates.
    const Rectf& rect = m_RD.textureRect;
    const Vector4f edges = GetCornerUVs(m_RD, rect.GetPosition(), rect.GetPosition() + rect.GetSize());
    const Vector4f outer = GetOuterUVs();
    for (int i = 0; i < 4; ++i)
        if (uvs[i] == edges[i] && edges[i] != 0 && edges[i] != 1)
            uvs[i] = outer[i];
    return uvs;
}

// --- Its triangles ---

bool Sprite::RefreshRenderData(bool uploadBuffers)
{
    if (static_cast<Texture2D*>(m_RD.texture))
        m_RD.RefreshUVs(false, m_Pivot, m_Rect);
    else if (m_RD.IsTextureless())
        m_RD.SetUVsRefreshed();
    else
        return false;
    if (uploadBuffers)
        m_RD.UpdateGPUBuffers();
    return true;
}

bool Sprite::OverrideGeometry(const Vector2f* vertices, size_t vertexCount, const uint16_t* indices, size_t indexCount)
{
    constexpr int kMaxVertexCount = 65535;
    const auto fail = [&](const char* format, auto... values)
    {
        LogErrorObject(GetInstanceID(), format, values...);
        return false;
    };
    if (vertexCount > kMaxVertexCount)
        return fail("Vertex array is too large. A sprite mesh may not have more than %d vertices.", kMaxVertexCount);
    if (indexCount % 3 != 0)
        return fail("Invalid triangle index count. The number of supplied triangle indices must be a multiple of 3.");
    if (std::any_of(indices, indices + indexCount, [&](uint16_t index) { return index >= vertexCount; }))
        return fail("Invalid triangle index array. Some indices are referencing out of bounds vertices. IndexCount: "
                    "%d, VertexCount: %d.",
                    int(indexCount), int(vertexCount));
    const auto isInside = [&](const Vector2f& vertex)
    { return vertex.x >= 0 && vertex.x <= m_Rect.width && vertex.y >= 0 && vertex.y <= m_Rect.height; };
    if (!std::all_of(vertices, vertices + vertexCount, isInside))
        return fail("Invalid vertex array. Some vertices are outside of the Sprite rectangle: (%f, %f).", m_Rect.width,
                    m_Rect.height);

    const Vector2f offset = m_RD.atlasRectOffset == SpriteAtlasData::kNotPacked ? m_Offset : m_RD.atlasRectOffset;
    m_RD.uvTransform = Vector4f(m_PixelsToUnits, m_Rect.x + m_Rect.width * 0.5F + offset.x, m_PixelsToUnits,
                                m_Rect.y + m_Rect.height * 0.5F + offset.y);
    m_RD.SetVertices(vertices, uint32_t(vertexCount), GetPivotInPixels(), m_PixelsToUnits);
    m_RD.SetIndices(indices, uint32_t(indexCount));
    m_RD.SetSetting(SpriteAtlasData::kTightMesh, true);
    return true;
}

// --- Its physics shape ---

void Sprite::GeneratePhysicsShape(uint8_t alphaTolerance, bool holeDetection, PathList2D& shapes, int32_t extrude,
                                  float detail) const
{
    if (m_IsPolygon)
    {
        shapes.resize(1);
        shapes[0] = GetMeshBoundaryOutline(m_RD.GetMeshData());
        return;
    }
    shapes =
        GenerateSpriteOutline({m_RD.texture, m_Rect, m_Offset},
                              {alphaTolerance, holeDetection, extrude < 0 ? m_Extrude : uint32_t(extrude), detail});
    for (Path2D& shape : shapes)
        for (Vector2f& point : shape)
            point = point * (1 / m_PixelsToUnits);
}

uint32_t Sprite::GetPhysicsShapePointCount(int32_t index) const
{
    if (uint32_t(index) < m_PhysicsShape.size())
        return uint32_t(m_PhysicsShape[index].size());
    LogErrorObject(GetInstanceID(), "Index (%d) is out of bounds (0-%d).", index, int(m_PhysicsShape.size()) - 1);
    return 0;
}

void Sprite::SetPhysicsShapeCount(int32_t count)
{
    constexpr int32_t kMostShapes = 1 << 16; // each takes its memory at once
    if (count > kMostShapes)
        return LogErrorObject(GetInstanceID(), "A sprite cannot have %d physics shapes.", count);
    m_PhysicsShape.resize(size_t(std::max(count, 0)));
}

void Sprite::SetPhysicsShape(const Vector2f* points, size_t count, int32_t index)
{
    if (uint32_t(index) >= m_PhysicsShape.size())
        return LogErrorObject(GetInstanceID(), "Index (%d) is out of bounds (0-%d).", index,
                              int(m_PhysicsShape.size()) - 1);
    if (count < 3)
        return LogErrorObject(GetInstanceID(), "Physics Shape at %d has less than 3 vertices (%d).", index, int(count));
    Path2D& shape = m_PhysicsShape[index];
    shape.assign(points, points + count);
    for (Vector2f& point : shape)
        point = (point - GetPivotInPixels()) * (1 / m_PixelsToUnits);
}

// --- Its atlas ---

void Sprite::RefreshAtlasRenderData(bool searchesByTags)
{
    if (searchesByTags && !m_AtlasTags.empty() && !static_cast<SpriteAtlas*>(m_SpriteAtlas))
        if (const SpriteAtlas* found = GetSpriteAtlasManager().FindAtlasForSprite(*this))
            m_SpriteAtlas = found;
    const SpriteAtlas* atlas = m_SpriteAtlas;
    const SpriteAtlasData* data = atlas ? atlas->GetRenderData(*this) : nullptr;
    if (!data)
        return;
    static_cast<SpriteAtlasData&>(m_RD) = *data;
    m_RD.SetDirty();
}

void Sprite::SetAtlas(PPtr<SpriteAtlas> atlas)
{
    m_SpriteAtlas = atlas;
    RefreshAtlasRenderData(true);
    NotifyListeners();
}
