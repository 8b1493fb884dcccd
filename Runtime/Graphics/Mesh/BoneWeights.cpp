#include "Runtime/Graphics/Mesh/BoneWeights.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <iterator>

namespace
{
constexpr uint32_t kWholeWeight = 65535;

uint32_t GetWeight(uint32_t word)
{
    return word >> 16;
}
uint32_t GetBone(uint32_t word)
{
    return word & 0xFFFF;
}

template <class Weights>
void ConvertRun(const uint32_t* words, uint32_t count, Weights& weights)
{
    weights = {};
    count = std::min(count, uint32_t(std::size(weights.weight)));
    uint32_t sum = 0;
    for (uint32_t i = 0; i < count; ++i)
        sum += GetWeight(words[i]);
    for (uint32_t i = 0; i < count; ++i)
    {
        weights.weight[i] = sum ? float(GetWeight(words[i])) / float(sum) : 0;
        weights.boneIndex[i] = int32_t(GetBone(words[i]));
    }
}
} // namespace

bool VariableBoneCountWeights::IsSound(uint32_t vertexCount) const
{
    if (m_Data.empty())
        return true;
    if (m_Data.size() <= vertexCount || m_Data[0] != vertexCount + 1)
        return false;
    return std::is_sorted(m_Data.begin(), m_Data.begin() + vertexCount + 1) && m_Data[vertexCount] <= m_Data.size();
}

bool VariableBoneCountWeights::Set(const uint8_t* bonesPerVertex, const BoneWeight1* weights, uint32_t vertexCount,
                                   uint32_t weightBits)
{
    const auto scale = float((1U << weightBits) - 1);
    const float least = 0.5F / scale;
    dynamic_array<uint32_t> data(m_Data.get_label());
    data.resize_uninitialized(vertexCount + 1);
    data[0] = vertexCount + 1;
    for (uint32_t vertex = 0; vertex < vertexCount; ++vertex)
    {
        const uint32_t count = bonesPerVertex[vertex];
        if (count == 0)
        {
            LogError("Vertex %u has zero bone weights!", vertex);
            return false;
        }
        float kept[256] = {weights[0].weight};
        uint32_t keptCount = 1;
        float sum = kept[0];
        for (uint32_t i = 1; i < count; ++i)
        {
            const float weight = weights[i].weight;
            if (!(weights[i - 1].weight >= weight))
            {
                LogError("Vertex %u bone weights are not in descending order!", vertex);
                return false;
            }
            // They come heaviest first: once one is left out, so are all that follow.
            if (weight < least * (sum + weight))
                continue;
            kept[keptCount++] = weight;
            sum += weight;
        }
        uint32_t rest = kWholeWeight;
        for (uint32_t i = 0; i < keptCount; ++i)
        {
            const float share = sum > 1e-5F ? kept[i] / sum : kept[i];
            const float scaled = std::clamp(share > 0 ? share * scale + 0.5F : 0, 0.0F, scale);
            const uint32_t quantized = std::min(rest, uint32_t(scaled) << (16 - weightBits));
            rest -= quantized;
            if (quantized == 0 && i > 0)
                break;
            data.push_back(quantized << 16 | (uint32_t(weights[i].boneIndex) & 0xFFFF));
        }
        data[data[vertex]] += rest << 16;
        data[vertex + 1] = uint32_t(data.size());
        weights += count;
    }
    m_Data = std::move(data);
    return true;
}

void VariableBoneCountWeights::Resize(uint32_t oldVertexCount, uint32_t newVertexCount)
{
    const uint32_t kept = std::min(oldVertexCount, newVertexCount);
    const uint32_t added = newVertexCount - kept;
    const uint32_t bones = m_Data[kept] - m_Data[0];
    dynamic_array<uint32_t> data(m_Data.get_label());
    data.resize_uninitialized(newVertexCount + 1);
    for (uint32_t i = 0; i <= kept; ++i)
        data[i] = m_Data[i] - oldVertexCount + newVertexCount;
    for (uint32_t i = kept; i < newVertexCount; ++i)
        data[i + 1] = data[i] + 1;
    data.insert(data.end(), m_Data.begin() + m_Data[0], m_Data.begin() + m_Data[0] + bones);
    data.insert(data.end(), added, kWholeWeight << 16);
    m_Data = std::move(data);
}

void VariableBoneCountWeights::Remap(const dynamic_array<uint32_t>& oldPlaces)
{
    dynamic_array<uint32_t> data(m_Data.get_label());
    data.resize_uninitialized(oldPlaces.size() + 1);
    for (size_t i = 0; i < oldPlaces.size(); ++i)
    {
        const Run run = GetRun(oldPlaces[i]);
        data[i] = uint32_t(data.size());
        data.insert(data.end(), run.first, run.first + run.count);
    }
    data[oldPlaces.size()] = uint32_t(data.size());
    m_Data = std::move(data);
}

uint32_t VariableBoneCountWeights::GetMaxBoneIndex() const
{
    uint32_t index = 0;
    for (size_t i = m_Data.empty() ? 0 : m_Data[0]; i < m_Data.size(); ++i)
        index = std::max(index, GetBone(m_Data[i]));
    return index;
}

void VariableBoneCountWeights::ConvertTo(uint32_t* bones, uint32_t vertexCount) const
{
    for (uint32_t i = 0; i < vertexCount; ++i)
        bones[i] = GetRun(i).count ? GetBone(*GetRun(i).first) : 0;
}

void VariableBoneCountWeights::ConvertTo(BoneWeights2* weights, uint32_t vertexCount) const
{
    for (uint32_t i = 0; i < vertexCount; ++i)
        ConvertRun(GetRun(i).first, GetRun(i).count, weights[i]);
}

void VariableBoneCountWeights::ConvertTo(BoneWeights4* weights, uint32_t vertexCount) const
{
    for (uint32_t i = 0; i < vertexCount; ++i)
        ConvertRun(GetRun(i).first, GetRun(i).count, weights[i]);
}

void VariableBoneCountWeights::ConvertTo(QuantizedBoneWeights4* weights, uint32_t vertexCount) const
{
    for (uint32_t i = 0; i < vertexCount; ++i)
    {
        const Run run = GetRun(i);
        const uint32_t count = std::min(run.count, 4U);
        uint32_t sum = 0;
        for (uint32_t bone = 0; bone < count; ++bone)
            sum += GetWeight(run.first[bone]);
        weights[i] = {};
        uint32_t rest = kWholeWeight;
        for (uint32_t bone = count; bone-- > 0;)
        {
            uint32_t weight = GetWeight(run.first[bone]);
            if (run.count > 4)
                weight = bone > 0 ? uint32_t((uint64_t(weight) * kWholeWeight * 2 + sum) / (uint64_t(sum) * 2)) : rest;
            rest -= std::min(weight, rest);
            weights[i].weight[bone] = uint16_t(weight);
            weights[i].boneIndex[bone] = uint16_t(GetBone(run.first[bone]));
        }
    }
}

void VariableBoneCountWeights::ConvertTo(dynamic_array<uint8_t>& bonesPerVertex, dynamic_array<BoneWeight1>& weights,
                                         uint32_t vertexCount) const
{
    bonesPerVertex.clear();
    weights.clear();
    for (uint32_t i = 0; i < vertexCount; ++i)
    {
        const Run run = GetRun(i);
        bonesPerVertex.push_back(uint8_t(run.count));
        for (const uint32_t* word = run.first; word < run.first + run.count; ++word)
            weights.push_back({float(GetWeight(*word)) / float(kWholeWeight), int32_t(GetBone(*word))});
    }
}
