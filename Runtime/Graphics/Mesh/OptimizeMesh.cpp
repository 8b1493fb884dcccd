/*
 * Puts the polygons of a mesh into an order in which neighbours share recently used vertices, then
 * renumbers the vertices in the order of their first use. PolygonOrder does the first part
 * greedily: Write picks a polygon through the vertices in VertexCache, or else from its queues and
 * buckets, and Finish updates the counts that the next pick reads. OptimizeIndexBuffers runs this
 * in jobs and waits for them before it writes to the mesh. OptimizeReorderVertexBuffer works on
 * copies of the indices, and changes the mesh only once every sub-mesh is known to fit the index
 * format.
 */
#include "Runtime/Graphics/Mesh/OptimizeMesh.h"

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <array>
#include <span>

// --- The order of polygons ---

namespace
{
// Stands for no polygon, for the end of a list of vertices, and for a vertex that has no new place
// yet.
constexpr uint32_t kNone = 0xFFFFFFFF;

/// The vertices that the graphics device has computed, and still keeps.
class VertexCache
{
public:
    static constexpr uint32_t kSize = 16;

    explicit VertexCache(uint32_t vertexCount) { m_IsInside.resize(vertexCount, 0); }

    bool Has(uint32_t vertex) const { return m_IsInside[vertex] != 0; }
    /// Begins with the vertex that was used longest ago.
    const uint32_t* begin() const { return m_Vertices; }
    const uint32_t* end() const { return m_Vertices + m_Count; }

    // Moves the polygon's vertices to the newest end. With 1 2 3 4 inside, using 2 5 4 leaves 1 3
    // 2 5 4.
    void Use(const uint32_t* vertices, uint32_t count)
    {
        uint32_t* last = std::remove_if(m_Vertices, m_Vertices + m_Count,
                                        [=](uint32_t vertex) { return contains(std::span(vertices, count), vertex); });
        last = std::copy_n(vertices, count, last);
        for (uint32_t i = 0; i < count; ++i)
            m_IsInside[vertices[i]] = 1;
        // What exceeds kSize falls out at the oldest end. Its mark has to go too, or Has would
        // count corners that are no longer kept.
        uint32_t* first = m_Vertices;
        for (; last - first > kSize; ++first)
            m_IsInside[*first] = 0;
        m_Count = uint32_t(std::copy(first, last, m_Vertices) - m_Vertices);
    }

private:
    // Use appends a polygon before it drops the oldest vertices, so the array needs room for a
    // full cache and one polygon more. Polygons with more corners than this would not fit.
    static constexpr uint32_t kMostCorners = 4;
    uint32_t m_Vertices[kSize + kMostCorners];
    uint32_t m_Count = 0;
    // One byte for each vertex of the mesh, so that Has needs no search.
    dynamic_array<uint8_t> m_IsInside{kMemTempJobAlloc};
};

/// Chooses polygons one by one: the one with the most corners in the cache, or else one that would soon be alone.
class PolygonOrder
{
public:
    // Lists the polygons of each vertex, all in one array. For the triangles 0 1 2 and 2 1 3,
    // `live` is 1 2 2 1, `first` is 0 1 3 5, and m_Users holds 0, then 0 1, then 0 1, then 1. The
    // indices are not copied, so they must stay unchanged until Write is done.
    PolygonOrder(const uint32_t* indices, uint32_t polygonCount, uint32_t corners, uint32_t vertexCount)
        : m_Indices(indices), m_PolygonCount(polygonCount), m_Corners(corners), m_Cache(vertexCount)
    {
        m_Vertices.resize(vertexCount, Vertex());
        m_IsDone.resize(polygonCount, 0);
        for (size_t i = 0; i < size_t(polygonCount) * corners; ++i)
            ++m_Vertices[indices[i]].live;
        uint32_t first = 0, most = 0;
        for (Vertex& vertex : m_Vertices)
        {
            vertex.first = first;
            first += vertex.live;
            most = std::max(most, vertex.live);
            // Counts up again below, as the position for the vertex's next polygon, and ends at
            // the same number.
            vertex.live = 0;
        }
        m_Users.resize_uninitialized(first);
        for (uint32_t polygon = 0; polygon < polygonCount; ++polygon)
            for (uint32_t i = 0; i < corners; ++i)
            {
                Vertex& vertex = m_Vertices[GetCorners(polygon)[i]];
                m_Users[vertex.first + vertex.live++] = polygon;
            }
        m_Buckets.resize(most + 1, kNone);
        // Vertices without polygons stay out, here and in Finish. Bucket 0 is therefore empty, and
        // FindElsewhere can't land on a vertex that has nothing left.
        for (uint32_t vertex = 0; vertex < vertexCount; ++vertex)
            if (m_Vertices[vertex].live > 0)
                Link(vertex);
        for (uint32_t polygon = 0; polygon < polygonCount; ++polygon)
            if (const uint32_t lonely = CountLonelyCorners(polygon))
                (lonely == 1 ? m_Second : m_First).polygons.push_back(polygon);
    }

    void Write(uint32_t* out)
    {
        for (uint32_t i = 0; i < m_PolygonCount; ++i)
        {
            // Finds nothing when no cached vertex is needed any more, and also in the first round,
            // when the cache is empty. Each round finishes one polygon, so each is written once.
            uint32_t polygon = FindInCache();
            if (polygon == kNone)
                polygon = FindElsewhere();
            out = std::copy_n(GetCorners(polygon), m_Corners, out);
            Finish(polygon);
        }
    }

private:
    struct Vertex
    {
        uint32_t live = 0;  ///< how many polygons still need it
        uint32_t first = 0; ///< the first of its polygons in m_Users
        // Neighbours in the list of vertices with the same `live`
        uint32_t next = kNone;
        uint32_t previous = kNone;
    };
    struct Queue
    {
        dynamic_array<uint32_t> polygons{kMemTempJobAlloc};
        // Only moves forward: the entries before it were handed out or skipped.
        size_t next = 0;
    };

    const uint32_t* GetCorners(uint32_t polygon) const { return m_Indices + size_t(polygon) * m_Corners; }

    uint32_t CountLonelyCorners(uint32_t polygon) const
    {
        const uint32_t* const corners = GetCorners(polygon);
        return uint32_t(std::count_if(corners, corners + m_Corners,
                                      [this](uint32_t vertex) { return m_Vertices[vertex].live == 1; }));
    }

    // Looks at the unfinished polygons around the cached vertices. The most corners in the cache
    // win, and a tie goes to the polygon whose corners are nearest to being used up. If that is
    // equal too, the first one found stays.
    uint32_t FindInCache() const
    {
        uint32_t best = kNone;
        int32_t bestScore = -1, bestTie = -1;
        for (const uint32_t cached : m_Cache)
        {
            const Vertex& vertex = m_Vertices[cached];
            for (uint32_t i = 0; i < vertex.live; ++i)
            {
                const uint32_t polygon = m_Users[vertex.first + i];
                int32_t score = 0, tie = 0;
                for (uint32_t corner = 0; corner < m_Corners; ++corner)
                {
                    constexpr int32_t kLonely = 4096, kMostThatCount = 3;
                    const uint32_t index = GetCorners(polygon)[corner], live = m_Vertices[index].live;
                    score += m_Cache.Has(index);
                    // A corner with one polygon left gives 256, with two 16, with three 1, and
                    // beyond that nothing. Even four corners of one kind weigh less than a single
                    // corner of the kind before: 4 * 16 = 64 is below 256.
                    tie += live <= kMostThatCount ? kLonely >> (4 * live) : 0;
                }
                if (score < bestScore || (score == bestScore && tie <= bestTie))
                    continue;
                best = polygon;
                bestScore = score;
                bestTie = tie;
            }
        }
        return best;
    }

    // May only be called while a polygon is left, since the last step takes for granted that some
    // bucket is filled.
    uint32_t FindElsewhere()
    {
        // A polygon can be queued twice, or be finished by way of the cache after it was queued,
        // hence the test of m_IsDone.
        for (Queue* queue : {&m_First, &m_Second})
            while (queue->next < queue->polygons.size())
                if (const uint32_t polygon = queue->polygons[queue->next++]; !m_IsDone[polygon])
                    return polygon;
        // Buckets are sorted by `live`, so the first filled one has a vertex with the fewest
        // polygons left.
        const auto* const bucket =
            std::find_if(m_Buckets.begin(), m_Buckets.end(), [](uint32_t vertex) { return vertex != kNone; });
        return m_Users[m_Vertices[*bucket].first];
    }

    void Finish(uint32_t polygon)
    {
        m_IsDone[polygon] = 1;
        const uint32_t* const corners = GetCorners(polygon);
        for (uint32_t i = 0; i < m_Corners; ++i)
        {
            Vertex& vertex = m_Vertices[corners[i]];
            if (vertex.live == 0)
                continue; // the polygon has it twice
            // Unfinished polygons move to the front, so that the first `live` entries are the
            // valid ones. If the polygon has the vertex twice, both entries go at once.
            uint32_t* const users = &m_Users[vertex.first];
            const auto left = uint32_t(std::remove(users, users + vertex.live, polygon) - users);
            // Has to happen before `live` changes, because Unlink finds the head of the list by
            // it.
            Unlink(corners[i]);
            vertex.live = left;
            if (left > 0)
                Link(corners[i]);
        }
        // Needs a loop of its own, since CountLonelyCorners reads the counts of other corners too,
        // and these must all be up to date.
        for (uint32_t i = 0; i < m_Corners; ++i)
        {
            const Vertex& vertex = m_Vertices[corners[i]];
            if (vertex.live != 1)
                continue;
            const uint32_t last = m_Users[vertex.first], lonely = CountLonelyCorners(last);
            // The count is at least one, for the corner at hand. Polygons with more than two are
            // not queued here, but bucket 1 still leads to them.
            if (lonely <= 2)
                (lonely == 1 ? m_Second : m_First).polygons.push_back(last);
        }
        m_Cache.Use(corners, m_Corners);
    }

    // Makes the vertex the head of the list for its `live`, which must have its new value by now.
    void Link(uint32_t index)
    {
        Vertex& vertex = m_Vertices[index];
        uint32_t& head = m_Buckets[vertex.live];
        vertex.previous = kNone;
        vertex.next = head;
        if (head != kNone)
            m_Vertices[head].previous = index;
        head = index;
    }
    void Unlink(uint32_t index)
    {
        // Without a predecessor the vertex is the head, so the bucket itself moves on to the next
        // one. The vertex's own links stay stale until Link sets them again.
        const Vertex& vertex = m_Vertices[index];
        (vertex.previous == kNone ? m_Buckets[vertex.live] : m_Vertices[vertex.previous].next) = vertex.next;
        if (vertex.next != kNone)
            m_Vertices[vertex.next].previous = vertex.previous;
    }

    const uint32_t* const m_Indices;
    const uint32_t m_PolygonCount;
    const uint32_t m_Corners;
    dynamic_array<Vertex> m_Vertices{kMemTempJobAlloc};
    dynamic_array<uint32_t> m_Users{kMemTempJobAlloc};   ///< of all vertices, one after the other
    dynamic_array<uint32_t> m_Buckets{kMemTempJobAlloc}; ///< vertices by how many polygons still need them
    dynamic_array<uint8_t> m_IsDone{kMemTempJobAlloc};
    Queue m_First, m_Second; ///< polygons with several vertices that nobody else needs, and with one
    VertexCache m_Cache;
};
} // namespace

// `out` must not overlap `indices`, which are still read while the result is being written.
void ReorderForVertexCache(const uint32_t* indices, uint32_t polygonCount, uint32_t corners, uint32_t vertexCount,
                           uint32_t* out)
{
    PolygonOrder(indices, polygonCount, corners, vertexCount).Write(out);
}

// --- Meshes ---

/// Returns false, with an error, when sub-meshes overlap, or reach vertices that don't exist.
static bool CanBeReordered(const Mesh& mesh, const char* operation)
{
    // The functions below use indices as positions in arrays with one entry per vertex, so they
    // have to be in range first.
    if (mesh.ValidateSubMeshIndices() && mesh.IndicesFitVertexCount(mesh.GetVertexCount()))
        return true;
    LogErrorObject(mesh.GetInstanceID(),
                   "%s cannot process invalid SubMesh indices. Make sure that when you call SetSubMesh(), you do not "
                   "overlap any indices with another SubMesh. For more information, check the warnings in the Console "
                   "window.",
                   operation);
    return false;
}

static uint32_t GetLargestIndex(const Mesh& mesh)
{
    return mesh.GetIndexFormat() == kMeshIndices16 ? 0xFFFF : 0xFFFFFFFF;
}

/// Whether the mesh's index format can hold these indices, counted from the smallest of them.
static bool CanHold(const Mesh& mesh, const dynamic_array<uint32_t>& indices)
{
    if (indices.empty())
        return true;
    const auto [least, most] = std::minmax_element(indices.begin(), indices.end());
    // Only the span counts, because SetIndices can subtract the smallest index. In 16 bits, 70000
    // to 130000 fits, but 0 to 70000 does not.
    return *most - *least <= GetLargestIndex(mesh);
}

/// Counts from a base vertex when the mesh has more vertices than its index format can name.
static void SetIndices(Mesh& mesh, uint32_t subMesh, dynamic_array<uint32_t>& indices)
{
    // The sub-mesh stays as it is. OptimizeIndexBuffers relies on this for the topologies that it
    // skips.
    if (indices.empty())
        return;
    const auto [least, most] = std::minmax_element(indices.begin(), indices.end());
    // With 16 bits, the indices 70000 to 130000 get the base vertex 70000 and become 0 to 60000.
    const uint32_t baseVertex = *most > GetLargestIndex(mesh) ? *least : 0;
    for (uint32_t& index : indices)
        index -= baseVertex;
    mesh.SetIndices(indices.data(), indices.size(), subMesh, mesh.GetSharedMeshData().subMeshes[subMesh].topology, true,
                    baseVertex);
}

void OptimizeMesh(Mesh& mesh)
{
    // The polygons come first, because the vertices are then numbered in the order in which the
    // polygons use them.
    OptimizeIndexBuffers(mesh);
    OptimizeReorderVertexBuffer(mesh);
}

namespace
{
/// A part of a sub-mesh, which a job puts into order.
struct PolygonRun
{
    // Counts vertices from the smallest one in the run, so that the arrays of PolygonOrder cover
    // only the span in use. The run needs at least one polygon, or there would be no smallest
    // index to read.
    static void Reorder(void* userData, uint32_t index)
    {
        PolygonRun& run = static_cast<PolygonRun*>(userData)[index];
        const auto [least, most] = std::minmax_element(run.indices, run.indices + run.polygonCount * run.corners);
        const uint32_t first = *least, vertexCount = *most - first + 1;
        dynamic_array<uint32_t> source(kMemTempJobAlloc);
        // The result overwrites the run's own indices, so the order has to be worked out from a
        // copy.
        source.assign(run.indices, run.indices + run.polygonCount * run.corners);
        for (uint32_t& vertex : source)
            vertex -= first;
        ReorderForVertexCache(source.data(), run.polygonCount, run.corners, vertexCount, run.indices);
        for (uint32_t i = 0; i < run.polygonCount * run.corners; ++i)
            run.indices[i] += first;
    }

    uint32_t* indices;
    uint32_t polygonCount;
    uint32_t corners;
};
} // namespace

void OptimizeIndexBuffers(Mesh& mesh)
{
    constexpr uint32_t kPolygonsPerJob = 1000000;
    if (!CanBeReordered(mesh, "OptimizeIndexBuffers"))
        return;
    const uint32_t subMeshCount = mesh.GetSubMeshCount();
    dynamic_array<dynamic_array<uint32_t>> indices(kMemTempAlloc);
    indices.resize(subMeshCount);
    dynamic_array<PolygonRun> runs(kMemTempJobAlloc);
    const auto getTopology = [&](uint32_t i) { return mesh.GetSharedMeshData().subMeshes[i].topology; };
    for (uint32_t i = 0; i < subMeshCount; ++i)
    {
        // Other topologies keep an empty list and get no job.
        const uint32_t corners = getTopology(i) == kPrimitiveTriangles ? 3 : getTopology(i) == kPrimitiveQuads ? 4 : 0;
        if (corners == 0)
            continue;
        mesh.GetIndices(indices[i], i, true);
        const auto polygonCount = uint32_t(indices[i].size() / corners);
        // 2500000 polygons give three jobs: two with 833333 polygons and the last with the
        // remaining 833334. An empty sub-mesh gives none.
        const uint32_t jobCount = DivideUp(polygonCount, kPolygonsPerJob);
        for (uint32_t job = 0; job < jobCount; ++job)
        {
            const uint32_t size = polygonCount / jobCount, first = size * job;
            // Points into the sub-mesh's list, which must not be resized until the jobs are done.
            // The runs don't overlap, so the jobs can write at the same time.
            runs.push_back(
                {&indices[i][size_t(first) * corners], job + 1 < jobCount ? size : polygonCount - first, corners});
        }
    }
    JobFence done;
    ScheduleJobForEach(done, &PolygonRun::Reorder, runs.data(), uint32_t(runs.size()));
    // The jobs use `runs` and `indices`, so both must outlive this wait, and the lists are
    // complete only after it.
    SyncFence(done);
    for (uint32_t i = 0; i < subMeshCount; ++i)
        SetIndices(mesh, i, indices[i]);
}

// Both tables describe the same move: oldPlaces gives the old number for each new one, newPlaces
// the new number for each old one, or kNone for a vertex that is dropped.
void Mesh::ReorderVertices(const dynamic_array<uint32_t>& oldPlaces, const dynamic_array<uint32_t>& newPlaces)
{
    SharedMeshData& data = UnshareMeshData();
    // The new count, which is smaller than before when unused vertices are dropped.
    const auto vertexCount = uint32_t(oldPlaces.size());
    RemapVertexDataChannels(oldPlaces.data(), vertexCount, data.vertices);
    if (!data.variableBoneWeights.IsEmpty())
        data.variableBoneWeights.Remap(oldPlaces);
    if (!data.blendShapes.IsEmpty())
        GetWritableBlendShapeData().RemapVertices(newPlaces, vertexCount);
    DropSkinCaches();
}

void OptimizeReorderVertexBuffer(Mesh& mesh)
{
    // Without sub-meshes no vertex would count as used, and all would be dropped.
    if (!CanBeReordered(mesh, "OptimizeReorderVertexBuffer") || mesh.GetSubMeshCount() == 0)
        return;
    if (!mesh.GetSharedMeshData().vertices.GetData()) // the device alone has them
        return;
    dynamic_array<uint32_t> newPlaces(kMemTempAlloc), oldPlaces(kMemTempAlloc);
    newPlaces.resize(mesh.GetVertexCount(), kNone);
    dynamic_array<dynamic_array<uint32_t>> indices(kMemTempAlloc);
    indices.resize(mesh.GetSubMeshCount());
    for (uint32_t i = 0; i < indices.size(); ++i)
    {
        mesh.GetIndices(indices[i], i, true);
        for (uint32_t& index : indices[i])
        {
            // The first use gives a vertex the next free number. Indices 5 3 5 9 become 0 1 0 2,
            // and oldPlaces becomes 5 3 9. The numbering runs on through all sub-meshes, so shared
            // vertices are kept once.
            if (newPlaces[index] == kNone)
            {
                newPlaces[index] = uint32_t(oldPlaces.size());
                oldPlaces.push_back(index);
            }
            index = newPlaces[index];
        }
    }
    // Vertices that several sub-meshes share may come to lie too far from the rest of one.
    if (!std::all_of(indices.begin(), indices.end(), [&](const auto& each) { return CanHold(mesh, each); }))
        return;
    // From here until the loop below is done, the mesh's indices still name the old places, so the
    // two steps belong together.
    mesh.ReorderVertices(oldPlaces, newPlaces);
    for (uint32_t i = 0; i < indices.size(); ++i)
        SetIndices(mesh, i, indices[i]);
    mesh.SetChannelsDirty(mesh.GetAvailableChannels(), Mesh::kIndicesChanged);
}
