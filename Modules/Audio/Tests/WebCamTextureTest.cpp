#include "Modules/Audio/VideoTextures/WebCamTexture.h"
#include "Host/Camera.h"
#include "Modules/Audio/VideoTextures/MovieTexture.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

namespace
{
/// The cameras of a machine: what they were told, and who gets their pictures.
struct Cameras
{
    std::vector<std::string> names;
    std::string told;
    Host::Camera::PictureCallback onPicture;
};

class FakeCamera final : public Host::Camera
{
public:
    FakeCamera(Cameras& cameras, size_t index) : m_Cameras(cameras), m_Name(cameras.names[index]) {}

    std::string GetName() const override { return m_Name; }
    std::vector<Host::CameraFormat> GetFormats() const override
    {
        if (m_Name == "Old")
            return {};
        return {{4, 2, {{1, 30}, {1, 60}}}, {1920, 1080, {{5, 10}}}};
    }
    bool Open(int32_t width, int32_t height, double rate, PictureCallback onPicture) override
    {
        m_Cameras.told += m_Name + " " + std::to_string(width) + " x " + std::to_string(height) + " at " +
                          std::to_string(int(rate)) + "\n";
        m_Cameras.onPicture = std::move(onPicture);
        return m_Name != "Busy";
    }
    void Start() override { m_Cameras.told += "start\n"; }
    void Stop() override { m_Cameras.told += "stop\n"; }

private:
    Cameras& m_Cameras;
    const std::string m_Name;
};

struct FakeCameras : Cameras
{
    FakeCameras()
    {
        names = {"Eye", "Eye", "Eye", "Old", "Busy"};
        Host::Camera::Override(
            [this]
            {
                std::vector<std::unique_ptr<Host::Camera>> found;
                for (size_t i = 0; i < names.size(); ++i)
                    found.push_back(std::make_unique<FakeCamera>(*this, i));
                return found;
            });
    }
    ~FakeCameras() { Host::Camera::Override({}); }
};

struct WebCamTextureTest : testing::Test, ScriptingSystem
{
    ~WebCamTextureTest() override { DestroyAllObjects(); }

    static WebCamTexture& MakeTexture(const char* device, int width, int height, float fps)
    {
        auto& texture = *MakeObject<WebCamTexture>();
        texture.AwakeFromLoad(kAwakeInstantiated);
        texture.SetDeviceName(device);
        texture.SetRequestedWidth(width);
        texture.SetRequestedHeight(height);
        texture.SetRequestedFPS(fps);
        return texture;
    }
    std::string TakeTold() { return std::exchange(cameras.told, {}); }

    CapturedLog log;
    FakeCameras cameras;
};

TEST_F(WebCamTextureTest, AsksForWhatIsNearest)
{
    constexpr struct
    {
        const char* device;
        int width, height;
        float fps;
        const char* told;
    } kCases[] = {{"", 1280, 720, 30, "Eye 4 x 2 at 30\nstart\n"},
                  {"Eye 1 2", 10, 10, 45, "Eye 4 x 2 at 45\nstart\n"},
                  {"Eye 1", 1900, 1000, 30, "Eye 1920 x 1080 at 10\nstart\n"},
                  {"Old", 600, 200, 25, "Old 640 x 480 at 25\nstart\n"},
                  {"Busy", 4, 2, 100, "Busy 4 x 2 at 60\nstop\n"},
                  {"None", 4, 2, 30, ""}};
    for (const auto& [device, width, height, fps, told] : kCases)
    {
        SCOPED_TRACE(device);
        WebCamTexture& texture = MakeTexture(device, width, height, fps);
        texture.Play();
        EXPECT_EQ(TakeTold(), told);
        EXPECT_TRUE(texture.IsPlaying());
        texture.Stop();
        TakeTold();
    }
    EXPECT_EQ(log.TakeText(), "Cannot find webcam device None.\n");
}

TEST_F(WebCamTextureTest, ShowsThePicturesThatCome)
{
    WebCamTexture& texture = MakeTexture("", 4, 2, 30);
    EXPECT_EQ(texture.GetDataWidth(), 16);
    texture.Play();
    std::vector<uint8_t> pixels(4 * 2 * 4, 255);
    pixels[0] = 51; // blue of the upper left one
    const auto showNext = [&](int width, int height)
    {
        cameras.onPicture({width, height, pixels.data()});
        BaseVideoTexture::UpdateAll();
        return texture.DidUpdateThisFrame();
    };
    EXPECT_TRUE(showNext(4, 2)); // only its size
    EXPECT_EQ(texture.GetDataWidth(), 4);
    EXPECT_EQ(texture.GetPixel(0, 1).b, 0);
    EXPECT_TRUE(showNext(4, 2));
    EXPECT_NEAR(texture.GetPixel(0, 1).b, 0.2F, 0.001F);
    EXPECT_EQ(texture.GetPixel(0, 0).b, 1);
    BaseVideoTexture::UpdateAll();
    EXPECT_FALSE(texture.DidUpdateThisFrame());
    pixels[0] = 0;
    showNext(2, 4); // it was turned: there is no room for that
    EXPECT_NEAR(texture.GetPixel(0, 1).b, 0.2F, 0.001F);

    BaseVideoTexture::PauseAll();
    EXPECT_FALSE(texture.IsPlaying());
    texture.Play();
    BaseVideoTexture::StopAll();
    EXPECT_EQ(TakeTold(), "Eye 4 x 2 at 30\nstart\nstop\nstart\nstop\n");
    EXPECT_EQ(texture.GetPixel(0, 0).b, 0);
}

struct WebCamPictureTest : testing::Test, RenderingSystem
{
    ~WebCamPictureTest() override { DestroyAllObjects(); }
    FakeCameras cameras;
};

TEST_F(WebCamPictureTest, IsSeenAsItCame)
{
    WebCamTexture& texture = WebCamTextureTest::MakeTexture("", 4, 2, 30);
    texture.Play();
    std::vector<uint8_t> pixels(4 * 2 * 4, 255);
    for (const uint8_t green : {0, 0, 100}) // the first only tells the size
    {
        pixels[1] = green;
        cameras.onPicture({4, 2, pixels.data()});
        BaseVideoTexture::UpdateAll();
    }
    ShowTexture(texture);
    EXPECT_EQ(window.GetPixel(0, 63), (OffscreenDevice::Pixel{255, 100, 255, 255}));
    EXPECT_EQ(window.GetPixel(63, 0), (OffscreenDevice::Pixel{255, 255, 255, 255}));
}

TEST_F(WebCamTextureTest, ScriptsHearWhatIsWrong)
{
    RunScript("Game.WebCamCalls", "Begin");
    const std::vector<uint8_t> pixels(4 * 2 * 4, 255);
    for (int i = 0; i < 2; ++i)
    {
        cameras.onPicture({4, 2, pixels.data()});
        BaseVideoTexture::UpdateAll();
    }
    RunScript("Game.WebCamCalls", "Look");
}

TEST_F(WebCamTextureTest, OldFilmsLoad)
{
    using namespace GameData;
    ExpectStoredAs(
        *MakeObject<MovieTexture>(),
        {.classID = 152,
         .className = "MovieTexture",
         .fields = {Struct("Base", "MovieTexture",
                           {String("m_Name", "", 0x80001), Int("m_ForcedFallbackFormat", 4),
                            Bool("m_DownscaleFallback", false), Bool("m_IsAlphaChannelOptional", false).Align()})}});
}
} // namespace
