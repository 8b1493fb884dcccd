#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Director/PlayableOutput.h"

class RenderTexture;

/// Brings the picture that a playable graph makes into a render texture, at the end of each frame:
///
///     auto& output = graph.CreateOutput<TexturePlayableOutput>();
///     output.SetTarget(screenOfTheTelevision);
///     output.SetSourcePlayable(&mixer, 0);
///
/// Without a picture the target is black, and so it is once the output is gone.
class TexturePlayableOutput final : public PlayableOutput
{
public:
    explicit TexturePlayableOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableTexture) {}

    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override { return type == GetScriptingType(); }
    void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) override;
    void BindTarget(Object* target) override;
    void OnTopologyChanged() override {}
    void Cleanup() override;

    void SetTarget(PPtr<RenderTexture> target) { m_Target = target; }
    RenderTexture* GetTarget() const;

private:
    static void EvaluateAll(std::span<PlayableOutput* const> outputs);
    void Evaluate();

    PPtr<RenderTexture> m_Target;
};
