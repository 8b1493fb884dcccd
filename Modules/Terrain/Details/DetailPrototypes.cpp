#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Packing/TextureAtlas.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cmath>

static FastPropertyName s_MainTex("_MainTex");

// --- What can be drawn ---

static Mesh* GetMesh(const GameObject& prefab)
{
    const auto* filter = prefab.GetComponent<MeshFilter>();
    return filter ? static_cast<Mesh*>(filter->GetSharedMesh()) : nullptr;
}

/// Returns null, or what is wrong.
static const char* FindFaultOfCard(const DetailPrototype& prototype)
{
    if (!static_cast<Texture2D*>(prototype.prototypeTexture))
        return "Prototype is missing texture.";
    if (prototype.renderMode == kDetailVertexLit)
        return "Render mode cannot be VertexLit.";
    return prototype.useInstancing ? "Detail instancing is only supported on mesh details." : nullptr;
}

static const char* FindFaultOfMesh(const Mesh& mesh, bool isInstanced)
{
    if (mesh.GetVertexCount() == 0)
        return "No vertex is available.";
    if (isInstanced)
        return nullptr;
    const SharedMeshData& data = mesh.GetSharedMeshData();
    if (!data.vertices.GetData()) // only the graphics device has its vertices
        return "No vertex is available.";
    if (!data.vertices.HasChannel(kChannelTexCoord0))
        return "No texcoord is available.";
    const bool hasTriangles =
        std::ranges::any_of(data.subMeshes, [](const SubMesh& part) { return part.topology < kPrimitiveLines; });
    return hasTriangles ? nullptr : "No triangle is available.";
}

static const char* FindFaultOfPrefab(const DetailPrototype& prototype)
{
    const GameObject* const prefab = prototype.prototype;
    if (!prefab)
        return "Prototype is missing Game Object.";
    if (prototype.renderMode == kDetailGrassBillboard)
        return "Render mode cannot be GrassBillboard.";
    if (prototype.useInstancing && prototype.renderMode != kDetailVertexLit)
        return "Render mode must be VertexLit.";
    if (prefab->GetComponent<LODGroup>())
        return "LOD Group component is not supported.";
    const auto* renderer = prefab->GetComponent<Renderer>();
    if (!renderer)
        return "Renderer component is missing.";
    if (renderer->GetMaterialCount() != 1)
        return "A detail prototype must have exactly one material.";
    if (!renderer->FindMaterial(0))
        return "Material is missing.";
    if (!prefab->GetComponent<MeshFilter>())
        return "Mesh Filter component is missing.";
    const Mesh* const mesh = GetMesh(*prefab);
    return mesh ? FindFaultOfMesh(*mesh, prototype.useInstancing != 0) : "Mesh is missing.";
}

bool ValidateDetailPrototype(const DetailPrototype& prototype, core::string& message)
{
    const char* const fault = prototype.usePrototypeMesh ? FindFaultOfPrefab(prototype) : FindFaultOfCard(prototype);
    if (fault)
        message = fault;
    return !fault;
}

// --- Getting ready ---

void DetailPrototype::ClearGeometry()
{
    vertices.clear();
    normals.clear();
    uvs.clear();
    colors.clear();
    triangles.clear();
}

/// A card that stands on the ground. Its upper edge sways.
static void MakeCard(DetailPrototype& prototype, const Texture2D& texture)
{
    const float left = 0.5F / float(texture.GetDataWidth()), bottom = 0.5F / float(texture.GetDataHeight());
    const ColorRGBA32 ground(160, 160, 160, 0), top(255, 255, 255, 255);
    prototype.vertices = {{-0.5F, 0, 0}, {-0.5F, 1, 0}, {0.5F, 1, 0}, {0.5F, 0, 0}};
    prototype.colors = {ground, top, top, ground};
    prototype.uvs = {{left, bottom}, {left, 1 - bottom}, {1 - left, 1 - bottom}, {1 - left, bottom}};
    prototype.triangles = {0, 1, 2, 2, 3, 0};
}

/// Takes over the prefab's mesh. Returns its texture, or null.
static Texture2D* CopyMesh(DetailPrototype& prototype)
{
    const GameObject& prefab = *prototype.prototype;
    const Mesh& mesh = *GetMesh(prefab);
    const Material& material = *PPtr<Material>(prefab.GetComponent<Renderer>()->GetMaterial(0));
    auto* const texture =
        material.HasProperty(s_MainTex) ? dynamic_object_cast<Texture2D>(material.GetTexture(s_MainTex)) : nullptr;

    const size_t count = mesh.GetVertexCount();
    const auto& vertices = mesh.GetSharedMeshData().vertices;
    prototype.ClearGeometry();
    prototype.vertices.resize(count);
    mesh.ExtractVertexArray(prototype.vertices.data());
    prototype.colors.resize(count, ColorRGBA32(255, 255, 255, 255));
    if (vertices.HasChannel(kChannelColor))
        mesh.ExtractColorArray(prototype.colors.data());
    prototype.normals.resize(count, Vector3f::kYAxis);
    if (vertices.HasChannel(kChannelNormal))
        mesh.ExtractChannelToArray(kChannelNormal, kVertexFloat, 3, prototype.normals.data());
    prototype.uvs.resize(count, Vector2f(0.5F, 0.5F));
    if (texture)
        mesh.ExtractUvArray(0, &prototype.uvs.data()->x, 2);
    dynamic_array<uint32_t> triangles(kMemTempAlloc);
    mesh.GetAllTriangles(triangles);
    for (const uint32_t index : triangles)
        prototype.triangles.push_back(uint16_t(index));
    return texture;
}

/// Returns a texture for each prototype.
dynamic_array<Texture2D*> DetailDatabase::SetupPrototypeGeometry()
{
    dynamic_array<Texture2D*> textures(kMemTempAlloc);
    core::string ignoredMessage;
    for (DetailPrototype& prototype : m_DetailPrototypes)
    {
        Texture2D* texture = nullptr;
        prototype.bounds = {};
        if (!ValidateDetailPrototype(prototype, ignoredMessage))
            prototype.ClearGeometry();
        else if (prototype.useInstancing)
        {
            prototype.ClearGeometry();
            prototype.bounds = MinMaxAABB(GetMesh(*prototype.prototype)->GetLocalBounds());
        }
        else
        {
            if (prototype.usePrototypeMesh)
                texture = CopyMesh(prototype);
            else
                MakeCard(prototype, *(texture = prototype.prototypeTexture));
            float reach = 0;
            for (const Vector3f& vertex : prototype.vertices)
                reach = std::max(reach, std::hypot(vertex.x, vertex.z));
            prototype.bounds = {{-reach, 0, 0}, {reach, 0, 0}};
        }
        textures.push_back(texture ? texture : GetBuiltinWhiteTexture());
    }
    return textures;
}

void DetailDatabase::RefreshPrototypes()
{
    dynamic_array<Texture2D*> textures = SetupPrototypeGeometry();
    // The build stores copies of the textures for the atlas, which may be readable where the originals aren't.
    if (m_PreloadTextureAtlasData.size() == textures.size())
    {
        dynamic_array<Texture2D*> preloaded(kMemTempAlloc);
        preloaded.assign(m_PreloadTextureAtlasData.begin(), m_PreloadTextureAtlasData.end());
        if (!contains(preloaded, nullptr))
            textures = preloaded;
    }
    m_PreloadTextureAtlasData.clear_dealloc();

    if (!m_AtlasTexture)
    {
        m_AtlasTexture = OwnedObject<Texture2D>(Texture2D::Create());
        m_AtlasTexture->InitTexture(2, 2, kTextureFormatARGB32);
        m_AtlasTexture->SetHideFlags(kHiddenAndLasting);
        m_AtlasTexture->SetWrapMode(kTexWrapClamp);
    }
    const bool isColor =
        std::ranges::any_of(textures, [](const Texture2D* texture) { return texture->GetStoredColorSpace() != 0; });
    m_AtlasTexture->SetStoredColorSpaceNoApply(isColor);
    constexpr int kLargestAtlas = 2048;
    dynamic_array<Rectf> places(textures.size(), Rectf(0, 0, 1, 1), kMemTempAlloc);
    PackTextureAtlas(*m_AtlasTexture, kLargestAtlas, int(textures.size()), textures.data(), places.data(), 0);
    m_AtlasTexture->Apply(!IsCompressedFormat(m_AtlasTexture->GetStoredGraphicsFormat()));
    for (size_t i = 0; i < places.size(); ++i)
        for (Vector2f& uv : m_DetailPrototypes[i].uvs)
            uv = {places[i].x + uv.x * places[i].width, places[i].y + uv.y * places[i].height};
    m_PrototypesDirty = false;
}

void DetailDatabase::SetDetailPrototypes(const dynamic_array<DetailPrototype>& prototypes)
{
    for (size_t i = prototypes.size(); i < m_DetailPrototypes.size(); ++i)
        LogError("only implemented in editor");
    m_DetailPrototypes = prototypes;
    RefreshPrototypes();
    ReportObjectChanged(&m_Owner);
    m_Owner.NotifyUsers(kEverythingChanged);
}

void DetailDatabase::RemoveDetailPrototype(int32_t)
{
    LogError("only implemented in editor");
}

Shader* DetailDatabase::GetDefaultShader(DetailRenderMode mode) const
{
    return m_DefaultShaders[mode];
}
