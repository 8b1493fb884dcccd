#pragma once

class RenderNodeMemory;

/// For nodes whose data needs more than that its memory goes: the function is called once when the queue is cleared, on
/// the thread that does it. The data is still there.
void CallWhenCleared(RenderNodeMemory& memory, void (*function)(void* data), void* data);
