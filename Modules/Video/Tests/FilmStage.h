#pragma once

#include "GameData/Film.h"
#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <memory>

/// Plays films of 64 by 48 pixels, each of which shows its number, by a clock that the test sets.
struct FilmStage : RenderingSystem
{
    struct Clock final : VideoSourceClock
    {
        double GetTime() const override { return time; }
        bool IsStepping() const override { return isStepping; }

        double time = 0;
        bool isStepping = true; // so that each frame is waited for
    };

    ~FilmStage()
    {
        manager.reset();
        ReleaseVideoShaders();
    }

    static void AddVideoShaders()
    {
        for (const char* const name : {"VideoDecode", "VideoDecodeOSX", "VideoComposite"})
            AddEngineShader(name);
    }
    static RenderTexture& MakeRenderTarget()
    {
        RenderTextureDesc desc;
        desc.width = 64;
        desc.height = 48;
        desc.depthStencilFormat = kFormatNone;
        auto* const texture = MakeObject<RenderTexture>();
        texture->SetRenderTextureDesc(desc);
        return *texture;
    }

    void Open(const VideoLocation& film)
    {
        VideoError error;
        playback = manager->CreatePlayback(film, true, error);
        playback->GetPresentationClock().SetSourceClock(clock);
    }
    void WaitUntilReady()
    {
        while (!playback->IsReady() && playback->GetStatus() == kVideoNoError)
            Update();
    }
    void Update()
    {
        manager->Update();
        WaitForFence(playback->GetDecodeFence());
    }
    int ReadNumber(Texture& texture)
    {
        RenderTexture::SetActive(nullptr);
        ShowTexture(texture);
        return GameData::ReadFilmNumber([&](double x, double y)
                                        { return window.GetPixel(int(x * 64), 63 - int(y * 64))[2] > 60; });
    }

    std::unique_ptr<VideoPlaybackMgr> manager = std::make_unique<VideoPlaybackMgr>();
    VideoMediaPlayback* playback = nullptr;
    Clock clock;
};
