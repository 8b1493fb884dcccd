/*
 * Keeps the table that connects mesh channels to program inputs. Add checks each pair before it
 * enters the table, and UpgradeLegacyChannels renumbers a table that uses the old order.
 */
#include "Runtime/Shaders/Serialize/SerializedProgram.h"

#include "Runtime/GfxDevice/VertexChannelLayout.h"

/// Inputs of programs are numbered from the fixed ones of old (0 to 12) over 16 that take any channel to those for
/// skinning.
static bool IsValidBinding(int32_t source, int32_t target)
{
    constexpr int32_t kFirstFixedTexCoord = 4;
    constexpr int32_t kFirstGeneric = 13;
    constexpr int32_t kBlendWeight = 29;
    constexpr int32_t kBlendIndices = 30;

    if (source < 0 || source >= int32_t(kShaderChannelCount))
        return false;
    // The generic inputs 13 to 28 take any source, and -1 stands for no input at all.
    if (target == -1 || (target >= kFirstGeneric && target < kBlendWeight))
        return true;
    switch (source)
    {
    case kChannelPosition:
    case kChannelNormal:
    case kChannelTangent:
    case kChannelColor:
        return target == source;
    case kChannelBlendWeight:
        return target == kBlendWeight;
    case kChannelBlendIndices:
        return target == kBlendIndices;
    default:
        return target >= kFirstFixedTexCoord && target < kFirstGeneric;
    }
}

bool ParserBindChannels::Add(int32_t source, int32_t target)
{
    if (!IsValidBinding(source, target))
        return false;
    m_SourceMap |= 1 << source;
    if (target == -1)
        return true;
    for (ShaderBindChannel& channel : m_Channels)
        if (channel.target == target)
        {
            // The bit of the replaced source stays set: adding (0, 13) and then (1, 13) leaves one
            // channel with source 1, but a map of 3.
            channel.source = source;
            return true;
        }
    m_Channels.push_back({source, target});
    return true;
}

void ParserBindChannels::UpgradeLegacyChannels()
{
    constexpr int32_t kOldTangent = 7;
    const uint32_t old = uint32_t(m_SourceMap);
    // Bits 0 and 1 stay, bit 7 moves to the tangent, and the others go up by one to make room:
    // bits 0, 2 and 7 become 0, 3 and kChannelTangent. Running this twice would shift the numbers
    // again.
    m_SourceMap = int32_t((old & 3) | (old >> kOldTangent & 1) << kChannelTangent | (old & ~0x83U) << 1);
    for (auto& [source, target] : m_Channels)
    {
        if (source >= 2)
            source = source == kOldTangent ? int32_t(kChannelTangent) : source + 1;
        // Targets have an old order of their own: 1 becomes 3, 2 becomes 1, and from 3 on they go
        // up by one, which leaves 2 free. 0 and -1 stay.
        if (target == 1 || target == 2)
            target = target == 1 ? 3 : 1;
        else if (target >= 3)
            ++target;
    }
}
