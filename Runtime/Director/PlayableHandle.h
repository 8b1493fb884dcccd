#pragma once

#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Threads/AtomicNode.h"

class Playable;
class PlayableGraph;
class PlayableOutput;

/// The node that handles refer to. The director pools the nodes and frees none while the engine runs, so that an old
/// handle can always be asked.
struct HandleNode : AtomicNode
{
    std::atomic<uint32_t> version{0}; ///< even; grows whenever the object goes
    std::atomic<void*> object{nullptr};
};

/// A reference to a graph, a playable or an output, for everybody outside of the director. All copies become invalid at
/// once when the object is destroyed:
///
///     if (Playable* playable = handle.Get())
///
/// Scripts keep them, too, by value.
template <class T>
struct DirectorHandle
{
    bool IsNull() const { return !node && version == 0; }
    bool IsValid() const { return node && node->version.load(std::memory_order_relaxed) == (version & ~1U); }
    T* Get() const { return IsValid() ? static_cast<T*>(node->object.load(std::memory_order_relaxed)) : nullptr; }
    bool operator==(const DirectorHandle&) const = default;

    HandleNode* node = nullptr;
    uint32_t version = 0; // the lowest bit doesn't count
};

// The functions for scripts return the exception that the call raises, or null.

struct PlayableHandle : DirectorHandle<Playable>
{
    ScriptingExceptionPtr CheckForScript() const;
    ScriptingExceptionPtr CheckForScriptUnlessNull() const;
};

struct PlayableOutputHandle : DirectorHandle<PlayableOutput>
{
    ScriptingExceptionPtr CheckForScript() const;
};

struct PlayableGraphHandle : DirectorHandle<PlayableGraph>
{
    ScriptingExceptionPtr CheckForScript() const;
};

static_assert(sizeof(PlayableHandle) == 16 && sizeof(PlayableOutputHandle) == 16 && sizeof(PlayableGraphHandle) == 16);
