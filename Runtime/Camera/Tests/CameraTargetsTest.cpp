/*
 * Gives a camera valid and invalid render buffers and checks what it draws into afterwards, also
 * once a texture or a camera is destroyed. Refused calls are told by their logged message,
 * accepted ones by an empty log. The pixel rectangle shows the target in use: it has the size of
 * the texture, or 800 by 600 for the screen. Taking the log's text empties it, so each message has
 * to be taken before the next call is judged.
 */
#include "Runtime/Camera/CameraStack.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Tests/Support/JobThreads.h"

#include <thread>

namespace
{
struct CameraTargetsTest : testing::Test, CameraSystem
{
    void SetBuffers(const std::vector<RenderSurfaceHandle>& colors, RenderSurfaceHandle depth)
    {
        camera.SetTargetBuffers(colors.size(), colors.data(), depth);
    }
    // Returns whatever the log holds after the call, so text left over from earlier steps would
    // show up here as well.
    std::string TakeError(const std::vector<RenderSurfaceHandle>& colors, RenderSurfaceHandle depth)
    {
        SetBuffers(colors, depth);
        return log.TakeText();
    }

    Camera& camera = Add();
};
} // namespace

TEST_F(CameraTargetsTest, BuffersMustGoTogether)
{
    const RenderTexture& small = AddTexture(16, 16);
    const RenderTexture& large = AddTexture(32, 32);
    RenderSurfaceHandle const color = small.GetColorSurface(), depth = small.GetDepthSurface();

    EXPECT_EQ(TakeError({}, depth), "Invalid color buffer count for SetTargetBuffers\n");
    EXPECT_EQ(TakeError(std::vector<RenderSurfaceHandle>(9, color), depth),
              "Invalid color buffer count for SetTargetBuffers\n");
    EXPECT_EQ(TakeError({color, nullptr}, depth),
              "You're trying to mix color buffers from RenderTexture and from screen.\n");
    // A null handle means the screen's buffer, so a texture's color with a null depth is a mix.
    EXPECT_EQ(TakeError({color}, nullptr),
              "You're trying to mix color and depth buffers from RenderTexture and from screen.\n");
    EXPECT_EQ(TakeError({color}, large.GetDepthSurface()),
              "Camera.SetTargetBuffers can only accept RenderBuffers with same size.\n");
    // None of the refused calls may have changed the target, so the camera still covers the
    // screen.
    EXPECT_EQ(camera.GetPixelRect(), Rectf(0, 0, 800, 600));

    // The 64 by 64 texture is set first to show that buffers replace it: the target texture
    // becomes null and the rectangle 16 by 16.
    camera.SetTargetTexture(&AddTexture(64, 64));
    EXPECT_EQ(TakeError({color, color}, depth), "");
    EXPECT_EQ(camera.GetTargetTexture(), nullptr);
    EXPECT_EQ(camera.GetPixelRect(), Rectf(0, 0, 16, 16));
    EXPECT_EQ(TakeError({nullptr}, nullptr), "");
    EXPECT_EQ(camera.GetPixelRect(), Rectf(0, 0, 800, 600));
}

TEST_F(CameraTargetsTest, NobodyDrawsIntoWhatIsGone)
{
    RenderTexture& texture = AddTexture(16, 16);
    SetBuffers({texture.GetColorSurface(), texture.GetColorSurface()}, texture.GetDepthSurface());
    // Has to be fetched while the texture exists, for use after its destruction.
    RenderSurfaceHandle const kept = texture.GetColorSurface();
    DestroyObjectHighLevel(&texture);
    EXPECT_EQ(log.TakeText(), "Releasing a render texture which is being used as a camera target (via "
                              "Camera.SetTargetBuffers) for camera with name 'Camera'.\n");
    CameraTargetBuffers buffers;
    camera.FillTargetBuffers(buffers);
    // No texture surface and no depth surface are left, so the camera has gone back to the screen.
    EXPECT_EQ(buffers.nonBackBufferSurfaceCount, 0u);
    EXPECT_EQ(buffers.depthSurface, nullptr);
    EXPECT_EQ(camera.GetPixelRect(), Rectf(0, 0, 800, 600));
    SetBuffers({kept}, nullptr); // counts as the screen's
    EXPECT_EQ(log.TakeText(), "");

    // A texture is made again after a release, but not after its end.
    RenderTexture& target = AddTexture(32, 32);
    camera.SetTargetTexture(&target);
    target.Release();
    EXPECT_EQ(camera.GetTargetTexture(), &target);
    DestroyObjectHighLevel(&target);
    EXPECT_EQ(log.TakeText(), "Releasing render texture that is set as Camera.targetTexture!\n");
    EXPECT_EQ(camera.GetTargetTexture(), nullptr);
    EXPECT_EQ(camera.GetPixelRect(), Rectf(0, 0, 800, 600));
}

TEST_F(CameraTargetsTest, TheLastCameraReleasesTheTexture)
{
    RenderTexture& texture = AddTexture(16, 16);
    camera.SetTargetTexture(&texture);
    Camera& other = Add("other");
    other.SetTargetTexture(&texture);
    EXPECT_TRUE(texture.Create());
    // One of the two users goes, which must leave the texture created for the other. The texture
    // object outlives both cameras and can still be asked at the end.
    DestroyObjectHighLevel(&other.GetGameObject());
    EXPECT_TRUE(texture.IsCreated());
    DestroyObjectHighLevel(&camera.GetGameObject());
    EXPECT_FALSE(texture.IsCreated());
}

TEST_F(CameraTargetsTest, CamerasMayBeLoadedMeanwhile)
{
    // Cameras come into being on this thread while the main thread sets targets and destroys
    // textures, which has to deal with the cameras using them.
    std::thread loading(
        []
        {
            for (int i = 0; i < 200; ++i)
                MakeObject<Camera>()->Reset();
        });
    for (int i = 0; i < 50; ++i)
    {
        RenderTexture& texture = AddTexture(16, 16);
        camera.SetTargetTexture(&texture);
        // Taken off again before the destruction, which would otherwise log a warning and break
        // the check for an empty log.
        camera.SetTargetTexture(nullptr);
        DestroyObjectHighLevel(&texture);
    }
    // The log is read only once the thread has ended, so that its messages count too.
    loading.join();
    EXPECT_EQ(log.GetText(), "");
}
