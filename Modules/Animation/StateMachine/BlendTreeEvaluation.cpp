#include "Modules/Animation/StateMachine/BlendTreeEvaluation.h"

#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Modules/Animation/Clips/AnimationClip.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

static float GetParameter(std::span<const float> parameters, int32_t index)
{
    return index == kNoParameter ? 0 : parameters[index];
}

static void ComputeBlend1DWeights(const BlobArray<float>& thresholds, float x, std::span<float> weights)
{
    const size_t last = weights.size() - 1;
    x = x <= thresholds[0] ? thresholds[0] : x;
    x = thresholds[last] <= x ? thresholds[last] : x;
    // Each child has a slope on the side where the value lies, down to 0 at its neighbour.
    for (size_t i = 0; i <= last; ++i)
    {
        const bool isBelow = thresholds[i] <= x;
        if (i == (isBelow ? last : 0))
        {
            weights[i] = 1;
            continue;
        }
        const float neighbour = thresholds[isBelow ? i + 1 : i - 1];
        const bool isReached = isBelow ? x <= neighbour : neighbour <= x;
        const float width = thresholds[i] - neighbour;
        weights[i] = !isReached ? 0 : width == 0 ? 1 : (x - neighbour) / width;
    }
}

/// Divides the weight between the motions on both sides of the point. Returns what is left for the motion in the
/// middle.
static float ShareBetweenSides(const Vector2f& left, const Vector2f& right, const Vector2f& point, float& leftWeight,
                               float& rightWeight)
{
    const float area = Cross(left, right);
    if (area == 0) // the two lie opposite each other
        return 1;
    leftWeight = Cross(point, right) / area;
    rightWeight = Cross(left, point) / area;
    const float centerWeight = 1 - leftWeight - rightWeight;
    if (centerWeight < 0)
    {
        const float sum = leftWeight + rightWeight;
        leftWeight /= sum;
        rightWeight /= sum;
        return 0;
    }
    if (centerWeight > 1)
    {
        leftWeight = rightWeight = 0;
        return 1;
    }
    return centerWeight;
}

/// Divides the weight between the two motions around the point's direction and the motion in the middle.
static void ComputeSimpleDirectionalWeights(const BlobArray<Vector2f>& positions, const Vector2f& point,
                                            std::span<float> weights)
{
    constexpr int kNone = -1;
    const int count = int(weights.size());
    std::fill(weights.begin(), weights.end(), 0.0F);
    if (count == 1)
    {
        weights[0] = 1;
        return;
    }
    if (point == Vector2f(0, 0))
    {
        const auto found = std::find(positions.begin(), positions.end(), point);
        if (found != positions.end())
            weights[found - positions.begin()] = 1;
        else
            std::fill(weights.begin(), weights.end(), 1.0F / float(count));
        return;
    }

    int center = kNone, left = kNone, right = kNone;
    float bestLeft = -100000, bestRight = -100000;
    for (int i = 0; i < count; ++i)
    {
        const Vector2f& position = positions[i];
        if (position == Vector2f(0, 0))
        {
            if (center != kNone)
                return;
            center = i;
            continue;
        }
        const float dot = Dot(position, point) / Magnitude(position);
        const bool isLeft = Cross(position, point) > 0;
        int& neighbour = isLeft ? left : right;
        float& best = isLeft ? bestLeft : bestRight;
        if (dot > best)
        {
            best = dot;
            neighbour = i;
        }
    }

    const bool hasBothSides = left != kNone && right != kNone;
    const float centerWeight =
        hasBothSides ? ShareBetweenSides(positions[left], positions[right], point, weights[left], weights[right]) : 1;
    if (center != kNone)
        weights[center] = centerWeight;
    else
        for (float& weight : weights)
            weight += centerWeight / float(count);
}

static void NormalizeWeights(std::span<float> weights)
{
    const float sum = std::accumulate(weights.begin(), weights.end(), 0.0F);
    for (float& weight : weights)
        weight = sum > 0 ? weight / sum : 1.0F / float(weights.size());
}

/// Each neighbour limits the child: by nothing at the child's own place, down to 0 at the neighbour's. `getLimit` gets
/// the neighbour and their pair. Where both are at one place the limit isn't a number, and doesn't count.
template <class GetLimit>
static float LimitByNeighbours(float weight, const Blend2dDataConstant& data, size_t child, size_t count,
                               GetLimit getLimit)
{
    for (const uint32_t neighbour : data.m_ChildNeighborListArray[child].m_NeighborArray)
    {
        if (neighbour == child)
            continue;
        const float limit = getLimit(neighbour, count * neighbour + child);
        if (limit <= 0)
            return 0;
        weight = limit < weight ? limit : weight;
    }
    return weight;
}

static void ComputeFreeformDirectionalWeights(const Blend2dDataConstant& data, const Vector2f& point,
                                              std::span<float> weights)
{
    const Vector2f center(0, 0);
    const float magnitude = Magnitude(point);
    const auto getAngle = [&](const Vector2f& position) -> float
    {
        if (point == center || position == center)
            return 0;
        const float cosine = Dot(position, point) / (Magnitude(position) * magnitude);
        return std::copysign(std::acos(std::clamp(cosine, -1.0F, 1.0F)), Cross(position, point));
    };
    const BlobArray<Vector2f>& positions = data.m_ChildPositionArray;
    for (size_t i = 0; i < weights.size(); ++i)
    {
        const float angle = getAngle(positions[i]);
        const float distance = magnitude - data.m_ChildMagnitudeArray[i];
        weights[i] = LimitByNeighbours(
            1 - std::fabs(angle) * std::numbers::inv_pi_v<float>, data, i, weights.size(),
            [&](uint32_t neighbour, size_t pair)
            {
                const Vector2f& way = data.m_ChildPairVectorArray[pair]; // the angle, then the distance
                float wayAngle = way.x, ownAngle = way.x == 0 || point == center ? way.x : angle;
                if (positions[i] == center)
                {
                    wayAngle = getAngle(positions[neighbour]);
                    ownAngle = angle;
                }
                else if (positions[neighbour] == center)
                {
                    wayAngle = ownAngle = angle;
                }
                return 1 - (data.m_ChildPairAvgMagInvArray[pair] * distance * way.y + ownAngle * wayAngle) /
                               (way.y * way.y + wayAngle * wayAngle);
            });
    }
    NormalizeWeights(weights);
}

static void ComputeFreeformCartesianWeights(const Blend2dDataConstant& data, const Vector2f& point,
                                            std::span<float> weights)
{
    for (size_t i = 0; i < weights.size(); ++i)
        weights[i] = LimitByNeighbours(1, data, i, weights.size(),
                                       [&](uint32_t, size_t pair)
                                       {
                                           return 1 - Dot(point - data.m_ChildPositionArray[i],
                                                          data.m_ChildPairVectorArray[pair]) *
                                                          data.m_ChildPairAvgMagInvArray[pair];
                                       });
    NormalizeWeights(weights);
}

static void ComputeDirectWeights(const BlendDirectDataConstant* data, std::span<const float> parameters,
                                 std::span<float> weights)
{
    if (!data || data->m_ChildParameters.empty())
        return std::fill(weights.begin(), weights.end(), 0.0F);
    float sum = 0;
    for (size_t i = 0; i < weights.size(); ++i)
    {
        const float value = GetParameter(parameters, data->m_ChildParameters[i]);
        weights[i] = value > 0 ? value : 0;
        sum += value;
    }
    if (data->m_NormalizedBlendValues && sum > 1)
        for (float& weight : weights)
            weight /= sum;
}

void ComputeBlendNodeWeights(const BlendTreeNodeConstant& node, std::span<const float> parameters,
                             std::span<float> weights)
{
    const Vector2f point(GetParameter(parameters, node.m_BlendParameter),
                         GetParameter(parameters, node.m_BlendParameterY));
    switch (node.m_BlendType)
    {
    case kBlend1D:
        return ComputeBlend1DWeights(node.m_Blend1dData->m_ChildThresholdArray, point.x, weights);
    case kBlendSimpleDirectional:
        return ComputeSimpleDirectionalWeights(node.m_Blend2dData->m_ChildPositionArray, point, weights);
    case kBlendFreeformDirectional:
        return ComputeFreeformDirectionalWeights(*node.m_Blend2dData, point, weights);
    case kBlendFreeformCartesian:
        return ComputeFreeformCartesianWeights(*node.m_Blend2dData, point, weights);
    case kBlendDirect:
        return ComputeDirectWeights(node.m_BlendDirectData, parameters, weights);
    default:
        std::fill(weights.begin(), weights.end(), 0.0F);
    }
}

static float GetClipLength(const ClipBindingSet* clips, uint32_t index)
{
    const AnimationClip* clip = clips && index < clips->clips.size() ? clips->clips[index].clip : nullptr;
    return clip ? clip->GetDuration() : 0;
}

float BlendTreeEvaluator::Evaluate(const BlendTreeConstant& tree, std::span<const float> parameters,
                                   const ClipBindingSet* clips)
{
    m_Leaves.clear();
    m_NodeWeights.clear();
    m_NodeWeights.resize(tree.m_NodeArray.size(), 0);
    if (m_NodeWeights.empty())
        return 1;
    m_NodeWeights[0] = 1;

    float duration = 0, sum = 0;
    uint32_t leafIndex = 0;
    for (size_t i = 0; i < m_NodeWeights.size(); ++i) // parents come before their children
    {
        const BlendTreeNodeConstant& node = *tree.m_NodeArray[i];
        const float weight = m_NodeWeights[i];
        if (!node.IsLeaf())
        {
            const BlobArray<uint32_t>& children = node.m_ChildIndices;
            if (weight == 0 || children.empty())
                continue;
            m_ChildWeights.resize(children.size());
            ComputeBlendNodeWeights(node, parameters, m_ChildWeights);
            for (uint32_t child = 0; child < children.size(); ++child)
                m_NodeWeights[children[child]] = weight * m_ChildWeights[child];
            continue;
        }
        const uint32_t index = leafIndex++;
        if (!(weight > 0))
            continue;
        m_Leaves.push_back({.weight = weight,
                            .clip = node.m_ClipID,
                            .index = index,
                            .speed = node.m_Duration == 0 ? 1 : 1 / node.m_Duration,
                            .cycleOffset = node.m_CycleOffset,
                            .mirror = node.m_Mirror});
        duration += std::fabs(GetClipLength(clips, node.m_ClipID) * node.m_Duration) * weight;
        sum += weight;
    }
    if (sum == 0)
        return 1;
    return sum < 1 ? duration / sum : duration;
}
