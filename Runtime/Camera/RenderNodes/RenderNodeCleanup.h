#pragma once

class RenderNodeMemory;

/// For nodes whose data need more than that their memory is freed. The function is called once when the queue is
/// cleared, on the thread that does it. The data are still there.
void CallWhenCleared(RenderNodeMemory& memory, void (*function)(void* data), void* data);
