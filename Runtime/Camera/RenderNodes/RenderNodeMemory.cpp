/*
 * Moves the references that a job has gathered into the queue without touching their counts;
 * RenderNodeQueue::Clear releases them later.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeMemory.h"

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"

RenderNodeMemory::RenderNodeMemory(RenderNodeQueue& queue) : PageAllocatorBlock(queue.m_Pages), m_Queue(queue) {}

RenderNodeMemory::~RenderNodeMemory()
{
    m_Queue.m_References.insert(m_Queue.m_References.end(), m_References.begin(), m_References.end());
}
