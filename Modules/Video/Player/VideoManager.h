#pragma once

#include "Modules/Video/VideoPresentationClock.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"

class Camera;
class Mesh;
class VideoPlayer;

/// Updates and renders all video players that are on, in the order in which they came, and pauses them with the game.
/// Main thread only.
class VideoManager
{
public:
    static void Create();
    static void Destroy();

    void AddVideoPlayer(VideoPlayer& player);
    void RemoveVideoPlayer(VideoPlayer& player);

    void Update();                            ///< called once a frame, before scripts
    void RenderAll();                         ///< called in each frame that is drawn, after Update and scripts
    void RenderForPhotograph(Camera& camera); ///< for a camera that a script renders by itself
    void SetPaused(bool isPaused);

    /// The real time, for players that follow it.
    const VideoExternalReference& GetClock() const { return m_Clock; }
    /// A square from (0, 0) to (1, 1), for the planes of cameras.
    Mesh& GetQuad();

private:
    void AdvanceClock();
    template <class Function>
    void ForEachPlayer(Function function);

    dynamic_array<VideoPlayer*> m_Players{kMemVideo};
    VideoExternalReference m_Clock;
    double m_LastTime = -1; // before the first update
    bool m_IsPaused = false;
    PPtr<Mesh> m_Quad;
};

VideoManager& GetVideoManager();
