#pragma once

#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

/// The state that a render loop sets for a pass, besides what the drawer sets by itself. If it differs from the last
/// pass's, the pass is applied again.
struct NodePassState
{
    bool operator==(const NodePassState&) const = default;

    uint32_t lightmaps = 0; ///< see GetLightmapKey
    uint32_t value = 0;     ///< all else that the loop sets, as a number
};

/// The key is equal for nodes that have the same lightmaps.
inline uint32_t GetLightmapKey(const RenderNode& node)
{
    return uint32_t(node.lightmapIndex[kStaticLightmap]) << 16 | node.lightmapIndex[kDynamicLightmap];
}

/// Draws passes of render nodes in their order, equal ones together. Every render loop draws with it:
///
///     NodePassDrawer drawer(device, nodes, properties);
///     for (const Draw& draw : draws)
///     {
///         drawer.GetConstants().SetReflectionProbes(scene, draw.pass.item.node); // and what else shaders want to know
///         drawer.Draw(draw.pass, {.value = draw.light}, [&] { SetupLight(draw.light); });
///     }
///
/// Belongs to one job.
class NodePassDrawer
{
public:
    NodePassDrawer(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& properties,
                   const BatchSettings& settings = {});
    /// Leaves the device as it was before the last object.
    ~NodePassDrawer();

    BatchRenderer& GetBatches() { return m_Batches; }
    ObjectConstants& GetConstants() { return m_Constants; }

    /// Calls `setState` when the state has changed, or anything else for which the pass must be applied again.
    template <class SetState>
    void Draw(const MaterialPass& pass, const NodePassState& state, const SetState& setState)
    {
        if (m_Last.IsFor(pass, state) && m_Batches.AddAlike(pass.item, pass.material)) // as most neighbours
            return;
        const RenderNode& node = m_Nodes.GetNode(pass.item.node);
        m_Constants.SetLODFade(node);
        const PassKey key(pass, node, state);
        if (!(key == m_Last) || !m_Batches.ContinuePass(pass))
        {
            m_Batches.Flush();
            m_Last = key;
            setState();
            Apply(pass, node);
        }
        m_Batches.Add(pass.item);
    }
    void Draw(const MaterialPass& pass)
    {
        Draw(pass, {}, [] {});
    }
    /// Draws passes that each have a state of their own. What `setState` sets may end with the call.
    template <class SetState>
    void DrawAlone(MaterialPass pass, const SetState& setState)
    {
        const RenderNode& node = m_Nodes.GetNode(pass.item.node);
        Flush();
        m_Constants.SetLODFade(node);
        setState();
        pass.isForOneItem = true;
        Apply(pass, node);
        m_Batches.Add(pass.item);
        m_Batches.Flush();
    }

    /// Draws what is left. Call it before drawing something else, or changing what no state tells of.
    void Flush()
    {
        m_Batches.Flush();
        m_Last = PassKey();
    }

private:
    /// Passes with equal keys are drawn without applying the shader's pass again, if the batches agree.
    struct PassKey
    {
        PassKey() = default;
        PassKey(const MaterialPass& pass, const RenderNode& node, const NodePassState& loopState)
            : pass(pass.pass), subShader(pass.subShader), nodeState(GetPassStateKey(node)), state(loopState)
        {
        }
        bool operator==(const PassKey&) const = default;
        /// Ignores the part of the key that comes from the node.
        bool IsFor(const MaterialPass& other, const NodePassState& loopState) const
        {
            return pass == other.pass && subShader == other.subShader && state == loopState;
        }

        const ShaderPass* pass = nullptr;
        int32_t subShader = 0;
        uint32_t nodeState = 0;
        NodePassState state;
    };

    void Apply(const MaterialPass& pass, const RenderNode& node);

    const RenderNodeQueue& m_Nodes;
    GlobalShaderProperties& m_Properties;
    BatchRenderer m_Batches;
    ObjectConstants m_Constants;
    PassKey m_Last;
};

/// Draws some of a loop's passes, which follow each other, with properties and keywords of its own: what RunDeviceJobs
/// makes.
struct NodePassJob : SharedObject
{
    NodePassJob(uint32_t firstPass, uint32_t endPass,
                const GlobalShaderProperties& source = GetGlobalShaderProperties())
        : SharedObject(kMemTempJobAlloc), first(firstPass), end(endPass), properties(kMemTempJobAlloc)
    {
        properties.CopyFrom(source);
    }

    const uint32_t first;
    const uint32_t end;
    GlobalShaderProperties properties;
};
