/*
 * Turns the mesh or sprite of a shape into a list of lines or triangles, from which points can be
 * picked in proportion to length or area. Acquire comes first: it finds the geometry, builds the
 * list if something has changed, and prepares the skin of a skinned mesh. Deform then uses up that
 * skin and overwrites the positions, and after it Find, GetCorner and GetPoint read the result.
 * The list keeps a running total of sizes, on which Find relies. Release gives back a skin that
 * Deform hasn't taken.
 */
#include "Modules/ParticleSystem/Shape/ShapeSource.h"

#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderData.h"
#include "Runtime/Sprites/SpriteRenderer.h"

#include <algorithm>
#include <cstring>

// --- Finding it ---

const SharedMeshData* ShapeSource::FindGeometry(ShapeModule& module, const Renderer*& renderer, int32_t& ownerID)
{
    const Mesh* mesh = nullptr;
    const Sprite* sprite = nullptr;
    // A shape without a source, or with an empty reference, leaves this empty box behind.
    module.sourceBounds = AABB::kZero;
    switch (module.type)
    {
    case ParticleShapeType::kMesh:
        mesh = module.mesh;
        if (mesh)
            module.sourceBounds = mesh->GetLocalBounds();
        break;
    case ParticleShapeType::kMeshRenderer:
        if (MeshRenderer* const found = module.meshRenderer)
        {
            renderer = found;
            mesh = found->GetSharedMesh();
            module.sourceBounds = found->GetLocalAABB();
        }
        break;
    case ParticleShapeType::kSkinnedMeshRenderer:
        if (SkinnedMeshRenderer* const found = module.skinnedMeshRenderer)
        {
            renderer = found;
            mesh = found->GetMesh();
            module.sourceBounds = found->GetLocalAABB();
        }
        break;
    case ParticleShapeType::kSprite:
        sprite = module.sprite;
        break;
    case ParticleShapeType::kSpriteRenderer:
        // The renderer isn't handed out as it is for meshes, so UpdateTints leaves sprites white.
        if (const SpriteRenderer* const found = module.spriteRenderer)
            sprite = found->GetSprite();
        break;
    default:
        return nullptr;
    }
    // Sprites bring their own geometry and skip the test for readable vertices that meshes have to
    // pass.
    if (sprite)
    {
        ownerID = sprite->GetInstanceID();
        module.sourceBounds = sprite->GetBounds();
        return &sprite->GetRenderData().GetMeshData();
    }
    if (!mesh)
        return nullptr;
    ownerID = mesh->GetInstanceID();
    const SharedMeshData& geometry = mesh->GetSharedMeshData();
    if (mesh->CanAccess() || geometry.vertices.GetData()) // skins, and what the build marked, keep theirs
        return &geometry;
    LogWarning("Mesh %s requires Read/Write Enabled to be set in the importer to work on the particle system shape "
               "module",
               mesh->GetName());
    // Clears the user's setting, so the next Acquire finds no mesh and doesn't warn again. Only
    // these three types can have set `mesh`, so the last branch is the skinned one.
    if (module.type == ParticleShapeType::kMesh)
        module.mesh = {};
    else if (module.type == ParticleShapeType::kMeshRenderer)
        module.meshRenderer = {};
    else
        module.skinnedMeshRenderer = {};
    return nullptr;
}

void ShapeSource::Acquire(ShapeModule& module, const ParticleSystemRuntimeState& state, int32_t systemID)
{
    // Must come before m_Skin is set again below, or a skin that Deform never took would be lost.
    Release();
    const Renderer* renderer = nullptr;
    int32_t ownerID = 0;
    const SharedMeshData* const geometry = FindGeometry(module, renderer, ownerID);
    if (!geometry)
    {
        // Without a geometry to compare with, the next Acquire that finds one builds the tables
        // anew.
        m_Geometry = {};
        m_Primitives.clear();
        return;
    }
    // Writes the limited index back to the setting: with 3 submeshes, 7 becomes 2. Without
    // submeshes the upper limit would be -1, below the lower one, which std::clamp doesn't allow.
    if (!geometry->subMeshes.empty())
        module.meshMaterialIndex = std::clamp(module.meshMaterialIndex, 0, int32_t(geometry->subMeshes.size()) - 1);
    // -1 takes all submeshes.
    const int32_t subMesh = module.useMeshMaterialIndex ? module.meshMaterialIndex : -1;
    const bool isStiff = module.type != ParticleShapeType::kSkinnedMeshRenderer;
    // Building is costly, so it's only done when the geometry or a choice that shapes the tables
    // has changed. Deform overwrites m_Positions, so a stiff shape that takes over the same mesh
    // needs them fresh; a skinned one gets them overwritten again anyway.
    if (geometry != m_Geometry.Get() || subMesh != m_SubMesh || module.textureUVChannel != m_UVChannel ||
        (m_IsDeformed && isStiff))
    {
        m_Geometry = SharedObjectRef<const SharedMeshData>(geometry);
        m_SubMesh = subMesh;
        m_UVChannel = module.textureUVChannel;
        // A failure may come after some submeshes were added, hence the clearing. m_Geometry stays
        // set, so the same broken mesh isn't tried, and warned about, at each call.
        if (!BuildEmissionTables(module))
        {
            LogWarningObject(ownerID, "Mesh used in Particle System Shape Module is not valid, possibly due to missing "
                                      "read/write flag");
            m_Primitives.clear();
        }
    }
    // Colours are extracted whether they are used or not, so this switch works without a new
    // build.
    m_UsesColors = module.useMeshColors;
    UpdateTints(module, renderer);
    // The last `end` is the sum of all sizes. At 0, Find can only return the first primitive.
    // Placement on vertices doesn't need sizes.
    if (module.placementMode != ShapeModule::Placement::kVertex && !m_Primitives.empty() &&
        m_Primitives.back().end == 0)
        LogWarningObject(systemID, "Particle System is trying to spawn on a mesh with zero surface area");
    // The reference can't be empty here, as FindGeometry got the mesh through it. From now on
    // m_Skin is owned until Deform or Release.
    if (module.type == ParticleShapeType::kSkinnedMeshRenderer)
        m_Skin = static_cast<SkinnedMeshRenderer*>(module.skinnedMeshRenderer)->PrepareSkin(state.worldToLocal);
}

void ShapeSource::Release()
{
    // Leaves null behind, so the skin can't be given back twice. Geometry and tables stay for the
    // next Acquire.
    ReleaseSkinMeshInfo(std::exchange(m_Skin, nullptr));
}

void ShapeSource::UpdateTints(const ShapeModule& module, const Renderer* renderer)
{
    static const FastPropertyName s_Color("_Color"), s_TintColor("_TintColor");
    // White is what remains for sprites, plain meshes, unused colours and submeshes without a
    // fitting material.
    std::fill(m_Tints.begin(), m_Tints.end(), ColorRGBA32(255, 255, 255, 255));
    if (!renderer || !module.useMeshColors)
        return;
    const dynamic_array<PPtr<Material>>& materials = renderer->GetMaterialArray();
    for (size_t i = 0; i < m_Tints.size(); ++i)
    {
        // With a single submesh chosen there is just one tint, but its material still lies at the
        // submesh's index: for submesh 2, m_Tints[0] comes from materials[2].
        const size_t subMesh = m_SubMesh >= 0 ? size_t(m_SubMesh) : i;
        const Material* const material = subMesh < materials.size() ? materials[subMesh] : nullptr;
        if (material && material->HasProperty(s_Color))
            m_Tints[i] = ColorRGBA32(material->GetColor(s_Color));
        else if (material && material->HasProperty(s_TintColor))
            m_Tints[i] = ColorRGBA32(material->GetColor(s_TintColor));
    }
}

// --- The table ---

bool ShapeSource::BuildEmissionTables(const ShapeModule& module)
{
    const VertexData& vertices = m_Geometry->vertices;
    // Cleared before the first return, so that a failure leaves no primitives of the previous
    // mesh.
    m_Primitives.clear();
    m_Tints.clear();
    m_IsDeformed = false;
    if (!vertices.GetData() || !vertices.HasChannel(kChannelPosition))
        return false;
    const auto extract = [&](auto& out, uint32_t channel, VertexAttributeFormat format, uint32_t dimension)
    {
        out.resize_uninitialized(vertices.GetVertexCount());
        m_Geometry->ExtractChannelToArray(channel, format, dimension, out.data());
    };
    extract(m_Positions, kChannelPosition, kVertexFloat, 3);
    extract(m_UVs, kChannelTexCoord0 + uint32_t(module.textureUVChannel), kVertexFloat, 2);
    if (vertices.HasChannel(kChannelNormal))
        extract(m_Normals, kChannelNormal, kVertexFloat, 3);
    else
    {
        // Emptied first because resize fills only the elements it adds; normals of the previous
        // mesh would survive otherwise.
        m_Normals.clear();
        m_Normals.resize(m_Positions.size(), Vector3f::kZAxis);
    }
    // Staying empty means that there are no vertex colours, and GetCorner takes the tints instead.
    m_Colors.clear();
    if (vertices.HasChannel(kChannelColor))
        extract(m_Colors, kChannelColor, kVertexUNorm8, 4);

    for (uint32_t i = 0; i < m_Geometry->subMeshes.size(); ++i)
        if (m_SubMesh < 0 || uint32_t(m_SubMesh) == i)
        {
            // The tint's index is the count so far, and the tint itself is added afterwards.
            // Indices thus have no gaps: a single chosen submesh gets 0, whatever its own index.
            if (!AddPrimitives(m_Geometry->subMeshes[i], i, uint32_t(m_Tints.size())))
                return false;
            m_Tints.emplace_back();
        }
    return true;
}

bool ShapeSource::AddPrimitives(const SubMesh& subMesh, uint32_t index, uint32_t tint)
{
    if (subMesh.indexCount == 0) // a line through all vertices
    {
        for (uint32_t i = 1; i < m_Positions.size(); ++i)
            AddPrimitive(i - 1, i, i, tint);
        return true;
    }
    if (subMesh.topology == kPrimitiveLines || subMesh.topology == kPrimitiveLineStrip)
    {
        const MeshIndices indices = m_Geometry->GetSubMeshIndices(subMesh);
        // Separate lines use up two indices each, (0, 1) and (2, 3); a strip shares them, (0, 1)
        // and (1, 2). Repeated indices are skipped in strips only.
        const size_t step = subMesh.topology == kPrimitiveLines ? 2 : 1;
        for (size_t i = 1; i < indices.GetCount(); i += step)
            if (step == 2 || indices[i - 1] != indices[i])
                AddPrimitive(indices[i - 1] + subMesh.baseVertex, indices[i] + subMesh.baseVertex,
                             indices[i] + subMesh.baseVertex, tint);
        return true;
    }
    dynamic_array<uint32_t> triangles(kMemTempAlloc);
    // Failing here makes the whole build fail, even if earlier submeshes were fine.
    if (ExtractSubMeshTriangles(triangles, index, *m_Geometry, true) != kSubMeshTrianglesDone)
        return false;
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        AddPrimitive(triangles[i], triangles[i + 1], triangles[i + 2], tint);
    return true;
}

void ShapeSource::AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t tint)
{
    // Drops primitives with bad indices, so GetVertex can do without a test for corners from the
    // list.
    if (std::max({a, b, c}) >= m_Positions.size())
        return;
    const Vector3f first = m_Positions[b] - m_Positions[a], second = m_Positions[c] - m_Positions[a];
    // Counts for the whole source, not for this primitive: the last one added decides.
    m_CornerCount = b == c ? 2 : 3;
    // Length for lines, area for triangles: sides (2, 0, 0) and (0, 3, 0) have a cross product of
    // length 6, so the area is 3.
    const float size = b == c ? Magnitude(first) : Magnitude(Cross(first, second)) * 0.5F;
    // Sizes of 2, 3 and 5 get the ends 2, 5 and 10. The ends never fall, as the binary search in
    // Find requires.
    const float begin = m_Primitives.empty() ? 0 : m_Primitives.back().end;
    m_Primitives.push_back({{a, b, c}, tint, begin + size, size});
}

// --- In the job ---

void ShapeSource::Deform()
{
    // Takes the skin out of the member, so Release can't free it a second time. A second call
    // finds none and keeps the positions.
    SkinMeshInfo* const skin = std::exchange(m_Skin, nullptr);
    if (!skin)
        return;
    dynamic_array<uint8_t> moved(kMemTempAlloc);
    moved.resize_uninitialized(size_t(skin->stride) * size_t(skin->vertexCount) + 16);
    // The skin writes into this local buffer, so the results have to be copied out before the
    // function ends.
    skin->outputVertices = moved.data();
    m_IsDeformed = true;
    DeformSkinnedMesh(*skin);
    // The two counts may differ; the smaller one keeps both arrays within bounds.
    const size_t count = std::min(m_Positions.size(), size_t(skin->vertexCount));
    for (size_t i = 0; i < count; ++i)
    {
        const uint8_t* const vertex = moved.data() + i * size_t(skin->stride);
        // A vertex starts with its position, and the normal, if there is one, follows directly.
        // Without it the normals from the build stay.
        memcpy(&m_Positions[i], vertex, sizeof(Vector3f));
        if (skin->hasNormals)
            memcpy(&m_Normals[i], vertex + sizeof(Vector3f), sizeof(Vector3f));
    }
    ReleaseSkinMeshInfo(skin);
}

ShapeSource::Point ShapeSource::GetVertex(uint32_t index) const
{
    const bool hasColor = m_UsesColors && !m_Colors.empty();
    return {m_Positions[index], m_Normals[index], m_UVs[index],
            hasColor ? m_Colors[index] : ColorRGBA32(255, 255, 255, 255)};
}

// Vertex colours win over the material's tint; the two are never multiplied. With colours switched
// off the tint is white as well.
ShapeSource::Point ShapeSource::GetCorner(uint32_t primitive, uint32_t corner) const
{
    Point point = GetVertex(m_Primitives[primitive].corners[corner]);
    if (m_Colors.empty() || !m_UsesColors)
        point.color = m_Tints[m_Primitives[primitive].tint];
    return point;
}

// For lines the second and third corner are the same, so their weights add up. The mixed normal
// isn't normalised and can be shorter than its corners' normals.
ShapeSource::Point ShapeSource::GetPoint(uint32_t primitive, const Vector3f& weights) const
{
    const Point corners[] = {GetCorner(primitive, 0), GetCorner(primitive, 1), GetCorner(primitive, 2)};
    const auto mix = [&](auto member)
    { return corners[0].*member * weights.x + corners[1].*member * weights.y + corners[2].*member * weights.z; };
    const auto mixChannel = [&](uint8_t ColorRGBA32::*channel)
    {
        const auto get = [&](int i) { return float(corners[i].color.*channel); };
        // Adding 0.5 rounds to the nearest: 10 and 21 at half each give 15.5, then 16. White would
        // reach 255.5, and the clamp also keeps the conversion to uint8_t defined.
        return uint8_t(std::clamp(get(0) * weights.x + get(1) * weights.y + get(2) * weights.z + 0.5F, 0.0F, 255.0F));
    };
    return {mix(&Point::position),
            mix(&Point::normal),
            mix(&Point::uv),
            {mixChannel(&ColorRGBA32::r), mixChannel(&ColorRGBA32::g), mixChannel(&ColorRGBA32::b),
             mixChannel(&ColorRGBA32::a)}};
}

// The list must not be empty. With ends 2, 5 and 10, a fraction of 0.4 aims at 4 and finds the
// second primitive, of size 3; it begins at 2, so `rest` is 2/3.
uint32_t ShapeSource::Find(float fraction, float& rest) const
{
    const float target = fraction * m_Primitives.back().end;
    const EmissionPrimitive* const found =
        std::lower_bound(m_Primitives.begin(), m_Primitives.end(), target,
                         [](const EmissionPrimitive& p, float value) { return p.end < value; });
    rest = 0;
    // Reached when the fraction is above 1; the first primitive stands in.
    if (found == m_Primitives.end())
        return 0;
    // Sizes of 0 would divide by zero. The clamp catches rounding in the running total.
    if (found->size > 0)
        rest = std::clamp((target - (found->end - found->size)) / found->size, 0.0F, 1.0F);
    return uint32_t(found - m_Primitives.begin());
}
