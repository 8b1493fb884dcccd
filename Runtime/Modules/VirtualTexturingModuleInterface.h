#pragma once

#include "Runtime/Math/RectInt.h"
#include "Runtime/Modules/ModuleInterfaces.h"

class RenderTexture;
struct BuildTextureStackReference;
struct TextureStackBindingParams;

/// A texture stack that somebody holds. It belongs to virtual texturing.
struct TextureStackReference;
/// Tiles that the commands of a command buffer make.
class TextureStackCompletions;

/// The functions for the rest of the engine of textures that are in memory only tile by tile. Main thread only, unless
/// a comment says otherwise.
class VirtualTexturingModuleInterface
{
public:
    virtual void Initialize() = 0; ///< called once there is a graphics device
    virtual bool IsInitialized() const = 0;

    /// Returns null when the stack can't be had.
    virtual TextureStackReference* CreateTextureStackReference(const BuildTextureStackReference& stack) = 0;
    virtual void IncRefTextureStackHandle(TextureStackReference& stack) = 0;
    /// Does nothing for null. Any thread may call it.
    virtual void DecRefTextureStackHandle(TextureStackReference* stack) = 0;
    /// Returns false while shaders can't read it.
    virtual bool GetShaderParametersOfReference(const TextureStackReference* stack,
                                                TextureStackBindingParams& params) = 0;

    /// The number by which commands name what a script's resolver holds. 0 when there is no such thing.
    virtual uint32_t FindResolverID(const void* resolver) const = 0;
    /// This part of a picture tells which tiles were looked at. Does nothing for an unknown resolver.
    virtual void ProcessFeedback(uint32_t resolver, RenderTexture& texture, int32_t slice, int32_t mip,
                                 const RectInt& part) = 0;

    /// Called when the commands that make the tiles have been given to the device. Empties the list.
    virtual void ExecuteCompletionList(TextureStackCompletions& tiles) = 0;

protected:
    ~VirtualTexturingModuleInterface() = default;
};

/// Whether the module is there, and the project uses it.
bool IsVirtualTexturingEnabled();
