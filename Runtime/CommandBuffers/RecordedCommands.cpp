/*
 * Stores the commands of a buffer together with the tables they index, such as draws, materials,
 * textures, property sheets, fences and callbacks. All instances are registered in s_All, which
 * can call AppendUsedAssets to learn which assets the commands refer to. Fences and callback
 * handles are owned by hand: copying takes new references, while clearing and destruction give
 * them back through ReleaseReferences.
 */
#include "Runtime/CommandBuffers/RecordedCommands.h"

#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/Player/AssetHolders.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

const char* GetRenderingCommandName(uint32_t kind)
{
    // Built from the same command list as the kinds, so the texts follow its order. A kind out of
    // range gives an empty text.
    static constexpr const char* kNames[] = {
#define COMMAND(name, text, traits) text,
        RENDERING_COMMANDS(COMMAND)
#undef COMMAND
    };
    return kind < kRenderingCommandCount ? kNames[kind] : "";
}

// --- Assets that are only used here ---

static void AppendUsedAssets(const RecordedCommands& commands, dynamic_array<int32_t>& instanceIDs)
{
    for (const RecordedCommands::Draw& draw : commands.draws)
        instanceIDs.push_back(draw.mesh);
    // These tables hold instance IDs, in which 0 stands for no asset, and they are appended
    // without filtering.
    for (const auto* table : {&commands.materials, &commands.readTextures, &commands.targetTextures})
        instanceIDs.insert(instanceIDs.end(), table->begin(), table->end());
    for (const SharedObjectRef<const ShaderPropertySheet>& properties : commands.properties)
        AppendTextures(*properties, instanceIDs);

    // Picks the asset IDs out of each command by its members, at compile time. A new command with
    // a shader or a texture slot is covered without changes here, but one that keeps IDs under
    // other names needs a case of its own.
    const auto appendAssets = [&]<class Command>(const Command& command)
    {
        if constexpr (requires { command.shader; })
            instanceIDs.push_back(command.shader);
        if constexpr (requires { command.texture.instanceID; })
            instanceIDs.push_back(command.texture.instanceID);
        // Here texture is the ID itself, and has no instanceID for the test above to find.
        if constexpr (std::is_same_v<Command, RenderingCommands::RequestTextureAsyncReadback>)
            instanceIDs.push_back(command.texture);
        if constexpr (std::is_same_v<Command, RenderingCommands::ResolveAntiAliasedSurface>)
            for (const int32_t instanceID : {command.source, command.destination})
                instanceIDs.push_back(instanceID);
    };
    // Stops at the first command that cannot be read, as the position of the next one is then
    // unknown.
    for (RenderingCommandReader reader(commands.stream); reader.HasMore();)
        if (!reader.Read(appendAssets))
            break;
}

static AssetHolders<RecordedCommands> s_All(&AppendUsedAssets);

// --- Life ---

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
    // Comes last, when the tables that AppendUsedAssets walks through exist.
    s_All.Add(this);
}

RecordedCommands::~RecordedCommands()
{
    // Leaves the registry first, so that it no longer refers to an object being taken apart.
    s_All.Remove(this);
    ReleaseReferences();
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
    // The copied table holds the same pointers, and each of the two objects releases them once.
    for (GraphicsFence* fence : fences)
        fence->AddRef();
    // Handles cannot be shared in this way, since releasing one would end it for both objects.
    // Each copy gets a strong handle of its own to the same target.
    for (const ScriptingGCHandle& callback : source.callbacks)
        callbacks.emplace_back().AcquireStrong(callback.Resolve());
    s_All.Add(this);
}

// Leaves the released entries in their tables, so the caller must empty these or be in its
// destructor; a second call would release them again.
void RecordedCommands::ReleaseReferences()
{
    for (GraphicsFence* fence : fences)
        fence->Release();
    for (ScriptingGCHandle& callback : callbacks)
        callback.Release();
}

void RecordedCommands::Clear()
{
    // Has to come before the tables are cleared, or the fences and handles in them could no longer
    // be reached.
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
