#include "Runtime/Graphics/Mesh/BlendShapeData.h"

#include <algorithm>
#include <cstring>
#include <span>

void BlendShapeData::Clear()
{
    vertices.clear_dealloc();
    shapes.clear_dealloc();
    channels.clear_dealloc();
    fullWeights.clear_dealloc();
    packedWords.clear_dealloc();
}

static bool HasSoundShapes(const BlendShapeData& data)
{
    return std::ranges::all_of(data.shapes, [&](const MeshBlendShape& shape)
                               { return uint64_t(shape.firstVertex) + shape.vertexCount <= data.vertices.size(); });
}

bool BlendShapeData::IsSound(uint32_t vertexCount) const
{
    const bool hasSoundChannels =
        std::ranges::all_of(channels,
                            [&](const MeshBlendShapeChannel& channel)
                            {
                                return channel.frameIndex >= 0 && channel.frameCount > 0 &&
                                       uint64_t(channel.frameIndex) + uint64_t(channel.frameCount) <= shapes.size();
                            });
    return HasSoundShapes(*this) && hasSoundChannels && fullWeights.size() == shapes.size() &&
           std::ranges::all_of(vertices, [&](const BlendShapeVertex& vertex) { return vertex.index < vertexCount; });
}

void BlendShapeData::DropVertices(uint32_t vertexCount)
{
    packedWords.clear_dealloc(); // they have a place for each vertex
    if (std::ranges::all_of(vertices, [&](const BlendShapeVertex& vertex) { return vertex.index < vertexCount; }) ||
        !HasSoundShapes(*this)) // while a damaged mesh is read
        return;
    dynamic_array<BlendShapeVertex> kept(vertices.get_label());
    for (MeshBlendShape& shape : shapes)
    {
        const BlendShapeVertex* first = vertices.begin() + shape.firstVertex;
        const BlendShapeVertex* end = first + shape.vertexCount;
        shape.firstVertex = uint32_t(kept.size());
        for (; first < end; ++first)
            if (first->index < vertexCount)
                kept.push_back(*first);
        shape.vertexCount = uint32_t(kept.size()) - shape.firstVertex;
    }
    vertices = std::move(kept);
}

void BlendShapeData::RemapVertices(const dynamic_array<uint32_t>& newPlaces, uint32_t vertexCount)
{
    packedWords.clear_dealloc();
    for (BlendShapeVertex& vertex : vertices)
        vertex.index = newPlaces[vertex.index];
    for (const MeshBlendShape& shape : shapes)
        std::ranges::sort(std::span(vertices.begin() + shape.firstVertex, shape.vertexCount), {},
                          &BlendShapeVertex::index);
    DropVertices(vertexCount);
}

int32_t BlendShapeData::FindChannelByName(core::string_ref name) const
{
    const auto found = std::ranges::find_if(channels, [&](const auto& channel) { return channel.name == name; });
    return found != channels.end() ? int32_t(found - channels.begin()) : -1;
}

int32_t BlendShapeData::FindChannelByNameHash(uint32_t hash) const
{
    const auto found = std::ranges::find(channels, hash, &MeshBlendShapeChannel::nameHash);
    return found != channels.end() ? int32_t(found - channels.begin()) : -1;
}

const char* BlendShapeData::GetChannelName(int32_t channel) const
{
    return uint32_t(channel) < channels.size() ? channels[channel].name.c_str() : "";
}

void BlendShapeData::BuildPackedWords(uint32_t vertexCount)
{
    constexpr uint32_t kRecordWords = sizeof(BlendShapeVertex) / sizeof(uint32_t);
    packedWords.clear();
    packedWords.resize(vertexCount + 1 + vertices.size() * kRecordWords);
    for (const BlendShapeVertex& vertex : vertices)
        packedWords[vertex.index + 1] += kRecordWords;
    packedWords[0] = vertexCount + 1;
    for (uint32_t i = 0; i < vertexCount; ++i)
        packedWords[i + 1] += packedWords[i];

    dynamic_array<uint32_t> next(packedWords.begin(), packedWords.begin() + vertexCount, kMemTempAlloc);
    for (uint32_t frame = 0; frame < shapes.size(); ++frame)
        for (uint32_t i = 0; i < shapes[frame].vertexCount; ++i)
        {
            const BlendShapeVertex& vertex = vertices[shapes[frame].firstVertex + i];
            uint32_t& place = next[vertex.index];
            memcpy(&packedWords[place], &vertex, sizeof(vertex));
            packedWords[place] = frame;
            place += kRecordWords;
        }
}
