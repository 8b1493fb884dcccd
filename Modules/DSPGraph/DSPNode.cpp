/*
 * Builds a node's parameters and stream places from the descriptions that scripts give, and frees
 * the node's context when it goes.
 */
#include "Modules/DSPGraph/DSPNode.h"

#include "Runtime/Allocator/Allocate.h"

DSPNode::DSPNode(DSPGraph& ownerGraph, const DSPHandle& ownHandle,
                 std::span<const DSPParameterDescription> parameterDescriptions,
                 std::span<const DSPSampleProviderDescription> providerDescriptions)
    : graph(ownerGraph), handle(ownHandle)
{
    parameters.reserve(parameterDescriptions.size());
    for (const DSPParameterDescription& description : parameterDescriptions)
        parameters.push_back({{Splat(description.defaultValue)}, description.minimum, description.maximum});
    providers.reserve(providerDescriptions.size());
    // A single stream gets one place even if its size is 0. A list starts with that many empty
    // ones.
    for (const DSPSampleProviderDescription& description : providerDescriptions)
        providers.emplace_back(kMemAudio).resize(description.isArray ? description.size : 1);
}

DSPNode::~DSPNode()
{
    FreeWithLabel(context, kMemAudio);
}
