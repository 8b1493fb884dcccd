#pragma once

#include "Runtime/CommandBuffers/RenderingCommands.h"
#include "Runtime/Core/AlignedGrowableBuffer.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

#include <bitset>
#include <cstring>

/// The commands of a command buffer, and tables with the objects that they name. Copies of the buffer share it, and so
/// does its execution, while scripts may go on recording. Once there is a second reference, it never changes. Assets
/// that it names count as used.
class RecordedCommands final : public SharedObject
{
public:
    explicit RecordedCommands(MemLabelId label);
    /// Makes a copy that can be changed while others hold the source.
    RecordedCommands(const RecordedCommands& source, MemLabelId label);

    /// Keeps the memory.
    void Clear();

    /// A new command at the end, with room for its tail.
    template <class Command>
    Command& Append(size_t tailSize = 0)
    {
        using Info = RenderingCommandInfo<Command>;
        if constexpr ((Info::kTraits & kOutsideRenderPass) != 0)
            outsideRenderPass.set(Info::kKind);
        *stream.Append<uint32_t>() = Info::kKind;
        void* record = stream.Append(kRenderingCommandSize<Command> + tailSize, alignof(Command));
        return *static_cast<Command*>(record);
    }

    struct Draw
    {
        int32_t renderer; ///< an instance ID, as the next one; 0 for none
        int32_t mesh;
        uint32_t material;
        bool isInstanced;
    };
    /// The draws from that one on have these matrices.
    struct ViewChange
    {
        uint32_t firstDraw;
        RenderingCommands::SetViewProjectionMatrices matrices;
    };

    AlignedGrowableBuffer stream;
    dynamic_array<SharedObjectRef<const ShaderPropertySheet>> properties;
    dynamic_array<Draw> draws;
    dynamic_array<ViewChange> viewChanges;
    // Instance IDs; 0 for none
    dynamic_array<int32_t> readTextures;
    dynamic_array<int32_t> targetTextures;
    dynamic_array<int32_t> materials;

    std::bitset<kRenderingCommandCount> outsideRenderPass; ///< the recorded kinds that end render passes
    dynamic_array<GraphicsFence*> fences;                  ///< with references
    dynamic_array<ScriptingGCHandle> callbacks;            ///< of scripts, for read-backs

private:
    ~RecordedCommands() override;
    void ReleaseReferences();
};

/// Goes through a stream of commands.
class RenderingCommandReader
{
public:
    explicit RenderingCommandReader(const AlignedGrowableBuffer& stream) : m_Stream(stream) {}

    bool HasMore() const { return m_Position < m_Stream.GetSize(); }

    /// Calls the function with the next command. Returns false when it is of no known kind: nothing behind it can be
    /// read.
    template <class Function>
    bool Read(const Function& function)
    {
        m_Kind = Take<uint32_t>();
        switch (m_Kind)
        {
#define COMMAND(name, text, traits)                                                                                    \
    case kCommand##name:                                                                                               \
        function(TakeCommand<RenderingCommands::name>());                                                              \
        return true;
            RENDERING_COMMANDS(COMMAND)
#undef COMMAND
        default:
            return false;
        }
    }
    uint32_t GetKind() const
    {
        return m_Kind;
    } ///< of the command that was read last

    /// Reads the data that follow a command.
    template <class Command>
    static const uint8_t* GetTail(const Command& command)
    {
        return reinterpret_cast<const uint8_t*>(&command + 1);
    }

private:
    template <class T>
    const T& Take(size_t size = sizeof(T))
    {
        const size_t begin = (m_Position + alignof(T) - 1) & ~(alignof(T) - 1);
        m_Position = begin + size;
        return *reinterpret_cast<const T*>(m_Stream.GetData() + begin);
    }
    template <class Command>
    const Command& TakeCommand()
    {
        const Command& command = Take<Command>(kRenderingCommandSize<Command>);
        if constexpr (requires { command.GetTailSize(); })
            m_Position += command.GetTailSize();
        m_Position = (m_Position + alignof(uint32_t) - 1) & ~(alignof(uint32_t) - 1);
        return command;
    }

    const AlignedGrowableBuffer& m_Stream;
    size_t m_Position = 0;
    uint32_t m_Kind = kRenderingCommandCount;
};
