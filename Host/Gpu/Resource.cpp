/*
 * Defined here, where Heap is complete, for the sake of m_Heap.
 */
#include "Host/Gpu/Heap.h"

namespace Host::Gpu
{
Resource::Resource(ResourceOptions options, Heap* heap) : m_Options(options), m_Heap(heap) {}

Resource::~Resource() = default;
} // namespace Host::Gpu
