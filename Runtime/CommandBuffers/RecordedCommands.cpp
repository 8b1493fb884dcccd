#include "Runtime/CommandBuffers/RecordedCommands.h"

#include "Runtime/GfxDevice/GraphicsFence.h"

const char* GetRenderingCommandName(uint32_t kind)
{
    static constexpr const char* kNames[] = {
#define COMMAND(name, text, traits) text,
        RENDERING_COMMANDS(COMMAND)
#undef COMMAND
    };
    return kind < kRenderingCommandCount ? kNames[kind] : "";
}

constexpr size_t kFirstCapacity = 256;
constexpr size_t kGrowthStep = 8192;

RecordedCommands::RecordedCommands(MemLabelId label)
    : SharedObject(label)
    , stream(label, kFirstCapacity, kGrowthStep, AlignedGrowableBuffer::kGrowByStep)
    , properties(label)
    , draws(label)
    , viewChanges(label)
    , readTextures(label)
    , targetTextures(label)
    , materials(label)
    , fences(label)
    , callbacks(label)
{
}

RecordedCommands::RecordedCommands(const RecordedCommands& source, MemLabelId label)
    : SharedObject(label)
    , stream(source.stream, label)
    , properties(source.properties, label)
    , draws(source.draws, label)
    , viewChanges(source.viewChanges, label)
    , readTextures(source.readTextures, label)
    , targetTextures(source.targetTextures, label)
    , materials(source.materials, label)
    , outsideRenderPass(source.outsideRenderPass)
    , fences(source.fences, label)
    , callbacks(label)
{
    for (GraphicsFence* fence : fences)
        fence->AddRef();
    for (const ScriptingGCHandle& callback : source.callbacks)
        callbacks.emplace_back().AcquireStrong(callback.Resolve());
}

void RecordedCommands::ReleaseReferences()
{
    for (GraphicsFence* fence : fences)
        fence->Release();
    for (ScriptingGCHandle& callback : callbacks)
        callback.Release();
}

void RecordedCommands::Clear()
{
    ReleaseReferences();
    stream.Clear();
    properties.clear();
    draws.clear();
    viewChanges.clear();
    readTextures.clear();
    targetTextures.clear();
    materials.clear();
    outsideRenderPass.reset();
    fences.clear();
    callbacks.clear();
}
