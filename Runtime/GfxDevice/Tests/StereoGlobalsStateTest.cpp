/*
 * Tests how stereo state becomes device work. A null device also acts as the writer of the stereo
 * buffers and notes down each viewport, eye, buffer write and draw as a line of text. The tests
 * change matrices, eyes or the stereo mode and compare the lines, so both the calls and their
 * order are checked. Taking the lines also clears them, so each comparison covers only what
 * happened since the last one.
 */
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <sstream>

namespace
{
/// Writes down what a device would have to do.
class StereoDevice final : public NullGfxDevice, private StereoGlobalsWriter
{
public:
    StereoDevice() : NullGfxDevice(kMemGfxDevice)
    {
        // The device passes itself as the writer too. Whatever Init writes is thrown away, so
        // tests start with an empty record.
        m_StereoState.Init(this, *this);
        TakeCalls();
    }
    std::string TakeCalls() { return std::exchange(m_Calls, std::ostringstream()).str(); }
    std::string Draw()
    {
        m_StereoState.BeginDraw();
        m_StereoState.Draw(nullptr);
        m_StereoState.EndDraw();
        return TakeCalls();
    }
    bool IsScissorEnabled() override { return true; }

private:
    using GfxDevice::SetViewport;

    void SetViewport(const RectInt& rect) override { m_Calls << "viewport " << rect.x << "\n"; }
    void SetScissorRects(const RectInt (&)[2]) override {}
    void SetScissorRect(const RectInt& rect) override { m_Calls << "scissor " << rect.x << "\n"; }
    void SetActiveEye(uint32_t eye, bool isSwitched) override
    {
        m_Calls << "eye " << eye << (isSwitched ? " switched\n" : "\n");
    }
    void UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block) override
    {
        m_Calls << "buffer " << buffer << " view " << block.view[0].GetPosition().x << "\n";
    }
    void WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix) override
    {
        // Element (3, 3) tells a matrix of zeros, "0 0", from a translation by zero, "0 1".
        m_Calls << buffer << ":" << offset << " " << matrix.GetPosition().x << " " << matrix.Get(3, 3) << "\n";
    }
    void WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector) override
    {
        m_Calls << buffer << ":" << offset << " " << vector.x << "\n";
    }
    void Draw(const void*, uint32_t instanceMultiplier) override { m_Calls << "draw " << instanceMultiplier << "\n"; }

    std::ostringstream m_Calls;
};

Matrix4x4f MakeTranslation(float x)
{
    Matrix4x4f matrix;
    matrix.SetTranslate(Vector3f(x, 0, 0));
    return matrix;
}
} // namespace

TEST(StereoGlobalsStateTest, WritesTheBuffersThatShadersRead)
{
    CapturedLog log;
    StereoDevice device;
    device.SetStereoMatrix(kStereoEyeRight, kStereoProjection, MakeTranslation(1));
    // Buffer 1 holds pairs of 64-byte matrices, left eye first, so the right projection is at 0 +
    // 64.
    EXPECT_EQ(device.TakeCalls(), "1:64 1 1\n");
    device.SetStereoMatrix(kStereoEyeRight, kStereoView, MakeTranslation(2));
    // A view also updates what depends on it: the view at 128 + 64, its inverse with -2 at 256 +
    // 64, and the product with the projection, 1 + 2 = 3, at 384 + 64.
    EXPECT_EQ(device.TakeCalls(), "1:192 2 1\n1:320 -2 1\n1:448 3 1\n");
    device.SetStereoMatrix(kStereoEyeMono, kStereoCameraToWorld, MakeTranslation(4));
    EXPECT_EQ(device.TakeCalls(), "0:896 4 1\n0:1024 4\n");

    // Only what both eyes read is saved.
    device.SetStereoMatrix(kStereoEyeLeft, kStereoView, MakeTranslation(5));
    device.SaveStereoConstants();
    device.SetStereoMatrix(kStereoEyeLeft, kStereoView, MakeTranslation(6));
    device.TakeCalls();
    device.RestoreStereoConstants();
    // The saved state is used up by the first call, so the buffer is uploaded once only. The
    // matrix kept for the eye is not part of it and stays at 6.
    device.RestoreStereoConstants();
    EXPECT_EQ(device.TakeCalls(), "buffer 1 view 5\n");
    Matrix4x4f view;
    device.GetStereoMatrix(kStereoEyeLeft, kStereoView, view);
    EXPECT_EQ(view, MakeTranslation(6));

    EXPECT_EQ(log.TakeText(), "");
    device.SetStereoMatrix(kStereoEyeLeft, kStereoViewProjection, view);
    device.GetStereoMatrix(kStereoEyeLeft, 2, view);
    EXPECT_EQ(log.TakeText(), "Trying to set an unsupported stereo matrix.\nInvalid param to SetStereoMatrix()\n"
                              "Trying to get an unsupported stereo matrix.\n");
}

TEST(StereoGlobalsStateTest, DrawsForTheEyesThatAreActive)
{
    StereoDevice device;
    EXPECT_EQ(device.Draw(), "eye 2\ndraw 1\n");
    device.SetInstanceMultiplier(3);
    EXPECT_EQ(device.Draw(), "eye 2\ndraw 3\n");
    for (const uint32_t eye : {0, 1})
    {
        device.SetStereoViewport(eye, RectInt(100 + int(eye), 0, 1, 1));
        device.SetStereoMatrix(eye, kStereoProjection, MakeTranslation(float(eye + 1)));
    }
    device.SetStereoScissor({RectInt(200, 0, 1, 1), RectInt(201, 0, 1, 1)});
    device.TakeCalls();

    // Each draw is issued once per eye. The next one begins with the eye that is already set, so
    // the order alternates and one switch per draw is enough.
    device.SetSinglePassStereo(kSinglePassStereoSideBySide);
    EXPECT_EQ(device.TakeCalls(), "viewport 100\n");
    EXPECT_EQ(device.Draw(), "eye 0\ndraw 1\nviewport 101\nscissor 201\neye 1 switched\ndraw 1\n");
    EXPECT_EQ(device.Draw(), "eye 1\ndraw 1\nviewport 100\nscissor 200\neye 0 switched\ndraw 1\n");
    // The active eyes are bits: 1 is left, 2 is right. The device still stands at the left eye, so
    // it switches before the only draw.
    device.SetStereoActiveEye(2);
    EXPECT_EQ(device.Draw(), "eye 0\nviewport 101\nscissor 201\neye 1 switched\ndraw 1\n");

    device.SetSinglePassStereo(kSinglePassStereoInstancing);
    EXPECT_EQ(device.TakeCalls(), "");
    // Instancing still draws two instances for the right eye alone, so the left projection and its
    // product at 0 and 384 are zeroed, then put back. The product returns as zero because no view
    // was set.
    EXPECT_EQ(device.Draw(), "1:0 0 0\n1:384 0 0\nviewport 101\nscissor 201\neye 0\ndraw 2\n"
                             "1:0 1 1\n1:384 0 0\nviewport 100\nscissor 200\n");
    device.SetStereoActiveEye(1);
    // The left eye is the first instance, so one is enough; the right eye's matrices are zeroed
    // and put back all the same.
    EXPECT_EQ(device.Draw(), "1:64 0 0\n1:448 0 0\neye 0\ndraw 1\n1:64 2 1\n1:448 0 0\n");
    device.SetStereoActiveEye(kStereoActiveEyeBoth);
    EXPECT_EQ(device.Draw(), "eye 0\ndraw 2\n");
}
