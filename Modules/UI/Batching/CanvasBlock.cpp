/*
 * Turns some neighbouring canvas instructions into the parts, vertices and indices of a block.
 * Fill decides what is seen, makes the parts and gathers a mesh piece for each one that is drawn,
 * adding up the sizes. WriteGeometry then sizes the arrays once and writes piece after piece, with
 * positions moved into the canvas's space and colours tinted. Parts and pieces are matched by
 * order alone: a part with a vertex count of 0 has no piece, so both lists must be made in step.
 */
#include "Modules/UI/Batching/CanvasBlock.h"

#include "Modules/UI/Batching/MeshPieces.h"
#include "Runtime/Math/ColorSpace.h"

#include <algorithm>
#include <array>

namespace
{
// --- What is seen ---

bool IsFullyTransparent(const VertexData& vertices)
{
    // Bytes must be exactly 0, while floats may be up to this. The smallest byte above 0 is 1 /
    // 255, about 0.004, and so counts as seen in either format.
    constexpr float kLeastAlpha = 0.001F;
    const ChannelInfo& channel = vertices.GetChannel(kChannelColor);
    // Without colours of four components the answer is no: WriteColors takes missing colours as
    // opaque white.
    if (!vertices.GetData() || !channel.IsPresent() || channel.dimension != 4)
        return false;
    const uint32_t stride = vertices.GetStreamOfChannel(kChannelColor).stride;
    const uint8_t* const first = vertices.GetData() + vertices.GetChannelOffset(kChannelColor);
    const auto allAre = [&](auto isTransparent)
    {
        for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
            if (!isTransparent(first + size_t(i) * stride))
                return false;
        return true;
    };
    if (channel.format == kVertexUNorm8)
        return allAre([](const uint8_t* color) { return color[3] == 0; });
    return channel.format == kVertexFloat &&
           allAre([](const uint8_t* color) { return reinterpret_cast<const float*>(color)[3] <= kLeastAlpha; });
}

// The look at each vertex comes last, and only for instructions that ask for it, since it is the
// one test whose cost grows with the mesh. The mesh is checked for null before that.
bool IsSeen(const CanvasRenderInstruction& instruction, bool isOnScreen)
{
    // On screen, a box of 100 by 0 is dropped. Elsewhere it stays. A NaN size fails the comparison
    // and is dropped on screen, too.
    const Vector3f size = instruction.canvasBox.m_Max - instruction.canvasBox.m_Min;
    return !(instruction.flags & CanvasRenderInstruction::kCulled) && instruction.mesh &&
           (!isOnScreen || (size.x > 0 && size.y > 0)) && instruction.inheritedAlpha > 0 && instruction.color.a > 0 &&
           !((instruction.flags & CanvasRenderInstruction::kCullTransparent) &&
             IsFullyTransparent(instruction.mesh->vertices));
}

// --- Vertices ---

/// An attribute of a mesh, or none.
struct Source
{
    Source(const VertexData& vertices, uint32_t channelIndex, uint32_t firstVertex)
        : channel(vertices.GetChannel(channelIndex))
    {
        // Leaves the data null for a channel that the mesh lacks, so that Has says no to every
        // format.
        if (!channel.IsPresent())
            return;
        stride = vertices.GetStreamOfChannel(channelIndex).stride;
        // The first vertex is already in the address: Get(0) is the first one of the piece, not of
        // the mesh.
        data = vertices.GetData() + vertices.GetChannelOffset(channelIndex) + size_t(firstVertex) * stride;
    }
    // Get checks nothing, so ask this before reading, with the type's format and number of
    // components.
    bool Has(uint8_t format, uint32_t leastDimension) const
    {
        return data && channel.format == format && channel.dimension >= leastDimension;
    }
    template <class T>
    const T& Get(uint32_t vertex) const
    {
        return *reinterpret_cast<const T*>(data + size_t(vertex) * stride);
    }

    const ChannelInfo& channel;
    const uint8_t* data = nullptr;
    uint32_t stride = 0;
};

/// The address for an attribute of a part's first vertex.
struct Destination
{
    template <class T>
    T& Get(uint32_t vertex) const
    {
        return *reinterpret_cast<T*>(data + size_t(vertex) * stride);
    }

    uint8_t* data;
    uint32_t stride;
};

// Directions go through MultiplyVector3, which leaves out the matrix's translation. The value for
// missing ones is written as it is, already in the canvas's space.
void WriteVectors(const Source& source, const Destination& out, uint32_t count, const Matrix4x4f& matrix,
                  const Vector3f& missing)
{
    const bool isThere = source.Has(kVertexFloat, 3);
    for (uint32_t i = 0; i < count; ++i)
        out.Get<Vector3f>(i) = isThere ? matrix.MultiplyVector3(source.Get<Vector3f>(i)) : missing;
}

// The first three components are a direction, but w is a sign that the matrix must not touch, so
// it is written on its own. A source with only three components keeps its direction and gets -1
// for w.
void WriteTangents(const Source& source, const Destination& out, uint32_t count, const Matrix4x4f& matrix)
{
    WriteVectors(source, out, count, matrix, Vector3f::kXAxis);
    const bool isThere = source.Has(kVertexFloat, 4);
    for (uint32_t i = 0; i < count; ++i)
        out.Get<Vector4f>(i).w = isThere ? source.Get<Vector4f>(i).w : -1;
}

/// Linear values of what a channel can have.
const std::array<float, 256>& GetLinearBytes()
{
    // Filled at the first call. The language has other threads wait for that, which matters as
    // blocks are filled on several at once.
    static const std::array<float, 256> s_Values = []
    {
        std::array<float, 256> values;
        for (uint32_t i = 0; i < values.size(); ++i)
            values[i] = GammaToLinearSpace(float(i) / 255);
        return values;
    }();
    return s_Values;
}

void WriteColors(const Source& source, const Destination& out, uint32_t count, const ColorRGBAf& tint,
                 bool convertsColors)
{
    const std::array<float, 256>& linear = GetLinearBytes();
    // The tint comes in already converted, so only the vertex's own colour is converted here, and
    // alpha never is. Without conversion, a byte of 128 is about 0.502; a tint of 0.5 makes it
    // 0.251, which is stored as 64.
    const auto toFloat = [&](uint8_t value) { return convertsColors ? linear[value] : float(value) / 255; };
    const bool hasBytes = source.Has(kVertexUNorm8, 4), hasFloats = source.Has(kVertexFloat, 4);
    // The starting pair fits together: transparent black stays so under a tint, so a first vertex
    // of that colour needs no calculation.
    ColorRGBA32 previous(0, 0, 0, 0), tinted = previous; // neighbours mostly have the same
    for (uint32_t i = 0; i < count; ++i)
    {
        // White is for meshes without usable colours, which then show the tint alone. Float
        // colours are turned into bytes first, so that the table serves them as well.
        ColorRGBA32 own(255, 255, 255, 255);
        if (hasBytes)
            own = source.Get<ColorRGBA32>(i);
        else if (hasFloats)
            own = ColorRGBA32(source.Get<ColorRGBAf>(i));
        if (own != previous)
            tinted = ColorRGBA32(ColorRGBAf(toFloat(own.r) * tint.r, toFloat(own.g) * tint.g, toFloat(own.b) * tint.b,
                                            float(own.a) / 255 * tint.a));
        previous = own;
        out.Get<ColorRGBA32>(i) = tinted;
    }
}

void WriteTexCoords(const Source& source, const Destination& out, uint32_t count, uint32_t dimension)
{
    // Copies the components that both sides have and fills the rest with 0: two in the mesh and
    // four in the layout give (u, v, 0, 0), while four in the mesh and two in the layout lose the
    // last two. Other formats than floats count as missing.
    const uint32_t copied = source.Has(kVertexFloat, 1) ? std::min<uint32_t>(source.channel.dimension, dimension) : 0;
    for (uint32_t i = 0; i < count; ++i)
        for (uint32_t axis = 0; axis < dimension; ++axis)
            (&out.Get<float>(i))[axis] = axis < copied ? (&source.Get<float>(i))[axis] : 0;
}

void WriteVertices(const SplitInstruction& part, const MeshPiece& piece, const CanvasBlockSettings& settings,
                   const ColorRGBAf& color, uint8_t* vertices)
{
    const CanvasRenderInstruction& source = *part.source;
    const SubMesh& subMesh = source.mesh->subMeshes[part.draw];
    // Three offsets add up to the piece's place in the mesh: a base of 100, a first vertex of 4 in
    // the sub-mesh and of 8 in the piece give vertex 112.
    const uint32_t first = subMesh.baseVertex + subMesh.firstVertex + piece.firstVertex, count = piece.vertexCount;
    // The layout decides what is written: channels that only the mesh has are passed over, and
    // those that only the layout has get a default from each writer.
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        const ChannelInfo& format = settings.layout.channels[channel];
        if (!format.IsPresent())
            continue;
        const Source in(source.mesh->vertices, channel, first);
        const Destination out = {vertices + format.offset, settings.vertexStride};
        if (channel == kChannelPosition)
        {
            const bool isThere = in.Has(kVertexFloat, 3);
            for (uint32_t i = 0; i < count; ++i)
                out.Get<Vector3f>(i) = source.toCanvas.MultiplyPoint3(isThere ? in.Get<Vector3f>(i) : Vector3f::kZero);
        }
        else if (channel == kChannelNormal)
            WriteVectors(in, out, count, source.toCanvas, -Vector3f::kZAxis);
        else if (channel == kChannelTangent)
            WriteTangents(in, out, count, source.toCanvas);
        else if (channel == kChannelColor)
            WriteColors(in, out, count, color, settings.convertsColors);
        else
            WriteTexCoords(in, out, count, format.dimension);
    }
}

/// Parts whose indices lead elsewhere become triangles without an area.
void WriteIndices(const SplitInstruction& part, const MeshPiece& piece, uint16_t* indices)
{
    const SharedMeshData& mesh = *part.source->mesh;
    const SubMesh& subMesh = mesh.subMeshes[part.draw];
    const bool isSound = mesh.GetSubMeshIndices(subMesh).Visit(
        [&](const auto* source, size_t)
        {
            uint32_t largest = 0;
            for (uint32_t i = 0; i < piece.indexCount; ++i)
            {
                // Makes the index count from the piece's first vertex: 1010 in a sub-mesh from
                // 1000 and a piece from 4 becomes 6. An index before the piece wraps around to a
                // huge number, so the one comparison with the vertex count finds indices on both
                // sides. The base vertex isn't subtracted, as it is not part of the stored
                // indices.
                const uint32_t index = source[piece.firstIndex + i] - subMesh.firstVertex - piece.firstVertex;
                largest = std::max(largest, index);
                indices[i] = uint16_t(index);
            }
            return largest < piece.vertexCount;
        });
    // The number of indices stays the same, so the parts behind this one still begin where they
    // were counted to begin.
    if (!isSound)
        std::fill_n(indices, piece.indexCount, uint16_t(0));
}

/// `pieces` has one for each part that is drawn, and the counts are those of all of them.
void WriteGeometry(CanvasBlock& block, const dynamic_array<MeshPiece>& pieces, uint32_t vertexCount,
                   uint32_t indexCount, const CanvasBlockSettings& settings)
{
    // Both arrays get their full size now, because the parts keep addresses inside them. Growing
    // them later would leave those dangling.
    block.vertices.resize_uninitialized(size_t(vertexCount) * settings.vertexStride);
    block.indices.resize_uninitialized(indexCount);
    uint8_t* nextVertex = block.vertices.data();
    uint16_t* nextIndex = block.indices.data();
    const MeshPiece* piece = pieces.data();
    for (SplitInstruction& part : block.parts)
    {
        if (part.vertexCount == 0)
            continue;
        const CanvasRenderInstruction& source = *part.source;
        // Converted once for each part, not for each vertex. Alpha is set from the unconverted
        // colour afterwards, times what the instruction inherits.
        ColorRGBAf color = settings.convertsColors ? GammaToLinearSpace(source.color) : source.color;
        color.a = source.color.a * source.inheritedAlpha;
        WriteVertices(part, *piece, settings, color, nextVertex);
        WriteIndices(part, *piece++, nextIndex);
        // The part gets the present address, and the next part begins behind it: 10 vertices with
        // a stride of 32 move it on by 320 bytes.
        part.vertices = std::exchange(nextVertex, nextVertex + size_t(part.vertexCount) * settings.vertexStride);
        part.indices = std::exchange(nextIndex, nextIndex + part.indexCount);
    }
}
} // namespace

// Call it once, on a new block: it appends to the parts and only ever widens the bounds.
void CanvasBlock::Fill(std::span<const CanvasRendererHandle* const> handles, const CanvasBlockSettings& settings)
{
    parts.reserve(handles.size());
    dynamic_array<MeshPiece> pieces(kMemTempAlloc); // of each part that is drawn
    pieces.reserve(handles.size());
    uint32_t vertexCount = 0, indexCount = 0;
    for (const CanvasRendererHandle* handle : handles)
    {
        if (!handle)
        {
            parts.emplace_back(); // the parts behind it keep their numbers
            continue;
        }
        const CanvasRenderInstruction& source = handle->instruction;
        // A nested canvas has no geometry here, but takes one part, so that the order knows where
        // it stands among the others.
        if (source.flags & CanvasRenderInstruction::kNestedCanvas)
        {
            parts.push_back({.source = &source, .flags = source.flags});
            continue;
        }
        const MinMaxAABB& box = source.canvasBox;
        const bool isSeen = IsSeen(source, settings.isOnScreen);
        // A draw that isn't seen still takes one empty part, which holds a number for it. A draw
        // whose mesh falls into three pieces takes three.
        for (uint32_t draw = 0; draw < source.drawCount; ++draw)
        {
            const size_t first = pieces.size();
            if (!isSeen || !FindMeshPieces(*source.mesh, draw, pieces))
            {
                parts.emplace_back();
                continue;
            }
            for (size_t i = first; i < pieces.size(); ++i)
            {
                // The maximum is stored negated: a box from (10, 5) to (30, 25) becomes (10, 5,
                // -30, -25). CanvasDrawOrder can then test two boxes for overlap with a single
                // comparison of four lanes.
                parts.push_back(SplitInstruction{.box = {box.m_Min.x, box.m_Min.y, -box.m_Max.x, -box.m_Max.y},
                                                 .clipRect = source.clipRect,
                                                 .source = &source,
                                                 .vertexCount = pieces[i].vertexCount,
                                                 .indexCount = pieces[i].indexCount,
                                                 .material = source.materials[draw],
                                                 .mainTexture = source.mainTexture,
                                                 .flags = source.flags,
                                                 .draw = uint8_t(draw)});
                vertexCount += pieces[i].vertexCount;
                indexCount += pieces[i].indexCount;
            }
            bounds.Encapsulate(box);
        }
    }
    WriteGeometry(*this, pieces, vertexCount, indexCount, settings);
}
