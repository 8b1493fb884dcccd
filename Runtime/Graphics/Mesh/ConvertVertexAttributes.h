#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <cstddef>

class VertexDataLayout;

// How vertex data changes its format. Floats and normalised numbers become each other, integers other integers; what
// the destination has more of is 0, except for the fourth component. Any thread may call both.

/// Values of one attribute, which lie at equal distances.
template <class Byte>
struct VertexAttributeRun
{
    Byte* data;
    size_t stride;
    VertexAttributeFormat format;
    uint8_t dimension;
};

/// `fillValue` is for the fourth component, where only the destination has one. What can't be converted is logged, and
/// stays as it is.
void ConvertVertexAttributes(size_t vertexCount, const VertexAttributeRun<const uint8_t>& source,
                             const VertexAttributeRun<uint8_t>& destination, float fillValue);

/// A channel and the place in its vertices where to begin.
template <class Byte>
struct VertexChannelRun
{
    const VertexDataLayout& layout;
    Byte* data;
    uint32_t channel;
    size_t firstVertex = 0;
};

/// Copies a channel between vertices of any layout. Positions that are converted get 1 as their fourth component;
/// values of the same format are copied as they are, with zeros for what is missing.
void CopyVertexChannel(size_t vertexCount, const VertexChannelRun<const uint8_t>& source,
                       const VertexChannelRun<uint8_t>& destination);
