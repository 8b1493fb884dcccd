#include "Host/Gpu/Layer.h"

#include "Host/Gpu/Commands/SoftwareCommandQueue.h"
#include "Host/Gpu/Memory/SoftwareTexture.h"

#include <chrono>
#include <cstring>

namespace Host::Gpu
{
/// Outlives the layer while somebody holds a drawable.
struct LayerDrawables
{
    static constexpr uint32_t kCount = 3;

    mutable std::mutex mutex; // guards all of it
    std::condition_variable changed;
    uint32_t inUse = 0;
    std::vector<Ref<Texture>> idle;
    std::chrono::steady_clock::time_point nextRefresh;
    std::shared_ptr<PictureSurface> surface;
    Picture shown;

    /// Takes an idle texture of that kind, or returns null. Textures of other kinds are freed, since they will not be
    /// wanted again.
    Ref<Texture> TakeIdle(const TextureDescriptor& wanted)
    {
        std::erase_if(idle,
                      [&](const Ref<Texture>& texture)
                      {
                          return texture->GetPixelFormat() != wanted.pixelFormat ||
                                 texture->GetWidth() != wanted.width || texture->GetHeight() != wanted.height ||
                                 texture->GetUsage() != wanted.usage;
                      });
        if (idle.empty())
            return {};
        Ref<Texture> texture = std::move(idle.back());
        idle.pop_back();
        return texture;
    }
};

/// The screen takes 8 bits a channel with the curve of sRGB.
static Picture MakePicture(const SoftwareTexture& texture, bool isLinear)
{
    Picture picture = {texture.GetWidth(), texture.GetHeight()};
    picture.pixels.resize(size_t(picture.width) * picture.height);
    const Image image = texture.GetImage(0, 0);
    const PixelFormat format = texture.GetPixelFormat();
    const bool fits = format == PixelFormat::BGRA8Unorm || format == PixelFormat::BGRA8Unorm_sRGB;
    const PixelCodec& from = texture.GetCodec();
    const PixelCodec& to = PixelCodec::Get(isLinear ? PixelFormat::BGRA8Unorm_sRGB : PixelFormat::BGRA8Unorm);
    for (uint32_t y = 0; y < picture.height; ++y)
    {
        uint32_t* row = &picture.pixels[size_t(y) * picture.width];
        if (fits)
            memcpy(row, image.At(4, 0, y, 0), size_t(picture.width) * 4);
        else
            for (uint32_t x = 0; x < picture.width; ++x)
                to.Encode(from.Decode(image.At(from.bytes, x, y, 0)), reinterpret_cast<char*>(&row[x]));
    }
    return picture;
}

namespace
{
class LayerDrawable final : public Drawable
{
public:
    LayerDrawable(std::shared_ptr<LayerDrawables> owner, Ref<Texture> texture, bool isLinear)
        : m_Owner(std::move(owner)), m_Texture(std::move(texture)), m_IsLinear(isLinear)
    {
    }
    ~LayerDrawable() override
    {
        const std::lock_guard lock(m_Owner->mutex);
        --m_Owner->inUse;
        m_Owner->idle.push_back(m_Texture);
        m_Owner->changed.notify_one();
    }

    Texture* GetTexture() override { return m_Texture; }

    void Present() override
    {
        if (SoftwareCommandBuffer* commandBuffer = SoftwareCommandBuffer::GetScheduled())
            return commandBuffer->ShowWhenCompleted(this);
        const std::lock_guard lock(m_Owner->mutex);
        m_Owner->shown = MakePicture(static_cast<SoftwareTexture&>(*m_Texture), m_IsLinear);
        if (m_Owner->surface)
            m_Owner->surface->Show(m_Owner->shown);
    }

private:
    const std::shared_ptr<LayerDrawables> m_Owner;
    const Ref<Texture> m_Texture;
    const bool m_IsLinear; // the texture's colours
};
} // namespace

Layer::Layer() : m_Drawables(std::make_shared<LayerDrawables>()) {}

Layer::~Layer() = default;

void Layer::SetSurface(std::shared_ptr<PictureSurface> surface)
{
    const std::lock_guard lock(m_Drawables->mutex);
    m_Drawables->surface = std::move(surface);
}

Picture Layer::GetShownPicture() const
{
    const std::lock_guard lock(m_Drawables->mutex);
    return m_Drawables->shown;
}

Ref<Drawable> Layer::NextDrawable()
{
    constexpr auto kRefreshPeriod = std::chrono::microseconds(16667);
    TextureDescriptor descriptor;
    descriptor.pixelFormat = pixelFormat;
    descriptor.width = uint32_t(drawableSize.width);
    descriptor.height = uint32_t(drawableSize.height);
    descriptor.usage = kTextureUsageRenderTarget;
    if (!isFramebufferOnly)
        descriptor.usage |= kTextureUsageShaderRead;
    descriptor.resourceOptions = kStorageModePrivate;
    if (!device || !descriptor.width || !descriptor.height)
        return {};

    LayerDrawables& all = *m_Drawables;
    std::unique_lock lock(all.mutex);
    if (!all.changed.wait_for(lock, std::chrono::seconds(1), [&] { return all.inUse < LayerDrawables::kCount; }))
        return {};
    if (all.surface && isDisplaySyncEnabled)
    {
        const auto refresh = std::max(all.nextRefresh, std::chrono::steady_clock::now());
        all.nextRefresh = refresh + kRefreshPeriod;
        lock.unlock();
        std::this_thread::sleep_until(refresh);
        lock.lock();
    }
    Ref<Texture> texture = all.TakeIdle(descriptor);
    if (!texture)
        texture = device->NewTexture(descriptor);
    if (!texture)
        return {};
    static_cast<SoftwareTexture&>(*texture).SetFramebufferOnly(isFramebufferOnly);
    ++all.inUse;
    const bool isLinear =
        colorSpace == LayerColorSpace::ExtendedLinearSRGB || colorSpace == LayerColorSpace::ExtendedLinearITUR_2020;
    return new LayerDrawable(m_Drawables, std::move(texture), isLinear);
}
} // namespace Host::Gpu
