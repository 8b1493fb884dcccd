#pragma once

#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Export/InternalCalls.h"

// Scripts hand over graphs, playables and outputs by their handles. With this header, internal calls take them as what
// they are:
//
//     BindInternalCall<&Playable::GetSpeed>("QuarnEngine.Playables.PlayableHandle::GetSpeed_Injected");
//
// | the function takes                      | the script passes                                                     |
// |-----------------------------------------|-----------------------------------------------------------------------|
// | PlayableGraph&, Playable&,              | a handle. Null, or that of something destroyed: an exception          |
// | PlayableOutput&, or a derived class     |                                                                       |
// | Playable*                               | the same, or a null handle                                            |
// | const PlayableHandle* and the like      | any handle; or the address of one to be filled in                     |
//
// Nothing checks that the playable is of the derived class: the script's side does.
namespace InternalCallDetail
{
template <class T, class Handle>
struct HandleArgument
{
    using Managed = const Handle*;
    static ScriptingExceptionPtr Check(const Handle* handle) { return handle->CheckForScript(); }
    static T& Get(const Handle* handle) { return static_cast<T&>(*handle->Get()); }
};

template <std::derived_from<Playable> T>
struct Argument<T&> : HandleArgument<T, PlayableHandle>
{
};
template <std::derived_from<PlayableOutput> T>
struct Argument<T&> : HandleArgument<T, PlayableOutputHandle>
{
};
template <>
struct Argument<PlayableGraph&> : HandleArgument<PlayableGraph, PlayableGraphHandle>
{
};

template <>
struct Argument<Playable*>
{
    using Managed = const PlayableHandle*;
    static ScriptingExceptionPtr Check(const PlayableHandle* handle) { return handle->CheckForScriptUnlessNull(); }
    static Playable* Get(const PlayableHandle* handle) { return handle->Get(); }
};
} // namespace InternalCallDetail
