/*
 * Draws glyphs into atlas textures or plain buffers, and finds places for new ones. FreeType's
 * work stays on the calling thread, since all glyphs share one face and its slot; the drawing
 * follows on the same thread or in jobs that own their copy of the glyph. AtlasPixels holds the
 * memory of a texture during this, and GlyphJobs waits for its jobs when it goes out of scope. The
 * order of the local variables therefore matters: the pixels must be declared before the jobs, to
 * be released after them. Uploading with Apply comes last, and some functions leave it to their
 * caller.
 */
#include "Modules/FontEngine/Atlas/AtlasPacker.h"
#include "Modules/FontEngine/Atlas/GlyphRasterizer.h"
#include "Modules/FontEngine/Faces/LongOperation.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Jobs/JobFence.h"

#include <cstring>

static bool IsEmpty(const GlyphRect& rect)
{
    return rect.width <= 0 || rect.height <= 0;
}

namespace
{
/// The pixels of a texture, held while glyphs are drawn into them.
class AtlasPixels
{
public:
    AtlasPixels() = default;
    // Unsharing comes before taking the reference, so that the data held here is what the texture
    // has afterwards. Without a texture or data the image stays empty, and IsGlyphAtlas then
    // refuses it.
    explicit AtlasPixels(Texture2D* texture)
    {
        if (!texture)
            return;
        texture->UnshareTextureData();
        m_Data = texture->AcquireSharedTextureData();
        if (m_Data)
            m_Data->GetImageReference(m_Image, 0, 0);
    }
    AtlasPixels(const AtlasPixels&) = delete;
    // Swapping hands the old data to `other`, whose destructor releases it. Each reference is thus
    // released once.
    AtlasPixels& operator=(AtlasPixels&& other) noexcept
    {
        std::swap(m_Data, other.m_Data);
        std::swap(m_Image, other.m_Image);
        return *this;
    }
    ~AtlasPixels()
    {
        if (m_Data)
            m_Data->Release();
    }

    SharedTextureData* GetData() const { return m_Data; }
    const ImageReference& GetImage() const { return m_Image; }

private:
    SharedTextureData* m_Data = nullptr;
    // Points into m_Data, so it may be used just as long as this object lives.
    ImageReference m_Image;
};

/// Draws glyphs while the calling thread goes on with the next ones.
class GlyphJobs
{
public:
    GlyphJobs(const GlyphRendering& rendering, const ImageReference& atlas, bool canBeCancelled)
        : m_Rendering(rendering), m_Atlas(atlas), m_CanBeCancelled(canBeCancelled)
    {
    }
    GlyphJobs(const GlyphJobs&) = delete;
    ~GlyphJobs() { SyncFences(m_Fences.data(), m_Fences.size()); }

    /// Each adds its share to the progress.
    void Schedule(GlyphBitmap&& bitmap, const GlyphRect& place, float progress)
    {
        if (IsEmpty(place))
            return;
        // The job takes over the pixels, so the caller can load the next glyph at once. Run
        // deletes the job.
        Job* job = NewWithLabel<Job>(kMemTempJobAlloc, std::move(bitmap), place, *this, progress);
        m_Fences.push_back(ScheduleJob(&Run, job));
    }

private:
    struct Job
    {
        GlyphBitmap bitmap;
        GlyphRect place;
        const GlyphJobs& jobs;
        float progress;
    };
    static void Run(void* userData)
    {
        Job* job = static_cast<Job*>(userData);
        // A cancelled job skips the drawing but must still get to the deletion below, as nothing
        // else frees it.
        if (!job->jobs.m_CanBeCancelled || !LongOperation::IsCancelled())
        {
            DrawGlyph(job->bitmap, job->place, job->jobs.m_Rendering, job->jobs.m_Atlas);
            LongOperation::AddProgress(job->progress);
        }
        DeleteWithLabel(job, kMemTempJobAlloc);
    }

    const GlyphRendering m_Rendering;
    const ImageReference m_Atlas;
    // False where glyphs have already been reported as added: leaving them out would give them
    // places with nothing in them.
    const bool m_CanBeCancelled;
    dynamic_array<JobFence> m_Fences{kMemTempAlloc};
};

// Stays held from SetSharedTexture until the next drawing into it, or until another texture
// replaces it.
AtlasPixels s_SharedTexture;
bool s_UploadsAtOnce = true;
} // namespace

// --- Glyphs that have a place ---

/// Renders the glyphs on this thread. It draws all that it can, and returns an error if any of them has failed.
static int32_t RenderGlyphs(std::span<const GlyphMarshallingStruct> glyphs, const GlyphRendering& rendering,
                            const ImageReference& atlas)
{
    if (!IsGlyphAtlas(atlas, rendering.mode))
        return FontEngine::kNoTexture;
    // From here to the return the face may be enlarged. If that failed, the loop doesn't run and
    // FreeType's error is returned.
    const SamplingSize size(rendering.mode);
    int32_t result = size.GetError();
    for (size_t i = 0; i < glyphs.size() && size.GetError() == 0; ++i)
    {
        if (IsEmpty(glyphs[i].glyphRect))
            continue;
        GlyphBitmap bitmap;
        if (RenderGlyphBitmap(rendering.mode, glyphs[i].index, size.GetFactor(), bitmap))
            DrawGlyph(bitmap, glyphs[i].glyphRect, rendering, atlas);
        else
            result = FontEngine::kGlyphNotLoaded;
        // Counts by position, so skipped glyphs are made up for by the next one drawn: after the
        // third of four it is 0.75.
        LongOperation::SetProgress(float(i + 1) / float(glyphs.size()));
        // Glyphs drawn before this stay in the atlas.
        if (LongOperation::IsCancelled())
            return FontEngine::kCancelled;
    }
    return result;
}

int32_t FontEngine::RenderGlyphToTexture(const GlyphMarshallingStruct& glyph, const GlyphRendering& rendering,
                                         Texture2D* texture)
{
    if (!g_FontEngine.face)
        return kNoFace;
    const LongOperation operation(LongOperation::kRendering);
    // The temporary object lives until the whole call has returned, so the pixels are held while
    // they are drawn into. Nothing is uploaded here.
    return RenderGlyphs({&glyph, 1}, rendering, AtlasPixels(texture).GetImage());
}

int32_t FontEngine::RenderGlyphsToTexture(std::span<const GlyphMarshallingStruct> glyphs,
                                          const GlyphRendering& rendering, Texture2D* texture)
{
    if (!g_FontEngine.face)
        return kNoFace;
    const LongOperation operation(LongOperation::kRendering);
    const int32_t result = RenderGlyphs(glyphs, rendering, AtlasPixels(texture).GetImage());
    // A missing texture ends in kNoTexture, so this also keeps Apply from being called on null.
    // Other errors still upload, since the remaining glyphs may have been drawn.
    if (result != kCancelled && result != kNoTexture)
        texture->Apply(false);
    return result;
}

void FontEngine::SetSharedTexture(Texture2D* texture)
{
    // The temporary object leaves with the data held before and releases it. Null thus lets go of
    // the shared texture.
    s_SharedTexture = AtlasPixels(texture);
}

int32_t FontEngine::RenderGlyphsToSharedTexture(std::span<const GlyphMarshallingStruct> glyphs,
                                                const GlyphRendering& rendering)
{
    if (!s_SharedTexture.GetImage().GetPixels())
        return kNoTexture;
    if (!g_FontEngine.face)
        return kNoFace;
    const LongOperation operation(LongOperation::kRendering);
    // Moving the pixels into a local variable releases them at the end, whatever the result. The
    // next call returns kNoTexture until SetSharedTexture is called again. The two checks above
    // come first and leave the texture in place.
    AtlasPixels texture;
    texture = std::move(s_SharedTexture);
    return RenderGlyphs(glyphs, rendering, texture.GetImage());
}

int32_t FontEngine::RenderGlyphsToTextureBuffer(std::span<const GlyphMarshallingStruct> glyphs,
                                                const GlyphRendering& rendering, std::span<uint8_t> buffer,
                                                int32_t bufferWidth)
{
    if (!g_FontEngine.face)
        return kNoFace;
    const bool isColored = rendering.mode & kGlyphRenderColorBit;
    const int64_t rowBytes = int64_t(bufferWidth) * (isColored ? 4 : 1);
    // This also keeps the division below from having a divisor of 0.
    if (rowBytes <= 0 || int64_t(buffer.size()) < rowBytes)
        return kNoTexture;
    // The height follows from the size of the buffer: 1000 bytes at a width of 300 make 3 rows of
    // gray, and the last 100 bytes stay untouched.
    const ImageReference atlas(bufferWidth, int(buffer.size() / rowBytes), int(rowBytes),
                               isColored ? kFormatRGBA8_UNorm : kFormatR8_UNorm, buffer.data());

    const LongOperation operation(LongOperation::kRendering);
    const SamplingSize size(rendering.mode);
    // The block below ends before the result is returned, so that no job still writes into the
    // buffer when the caller gets it back.
    int32_t result = size.GetError();
    {
        GlyphJobs jobs(rendering, atlas, true);
        for (size_t i = 0; i < glyphs.size() && size.GetError() == 0 && !LongOperation::IsCancelled(); ++i)
        {
            GlyphBitmap bitmap;
            if (RenderGlyphBitmap(rendering.mode, glyphs[i].index, size.GetFactor(), bitmap))
                jobs.Schedule(std::move(bitmap), glyphs[i].glyphRect, 1.0F / float(glyphs.size()));
            else
                result = kGlyphNotLoaded;
        }
    }
    return LongOperation::IsCancelled() ? kCancelled : result;
}

// --- Glyphs that get a place ---

/// Measures a glyph, and finds it a place if it has anything to show. Its values of the script stay.
static bool PlaceGlyph(GlyphRenderMode mode, int32_t samplingFactor, AtlasPacker& packer, GlyphMarshallingStruct& glyph,
                       GlyphBitmap& bitmap)
{
    if (!RenderGlyphBitmap(mode, glyph.index, samplingFactor, bitmap))
        return false;
    GlyphMarshallingStruct placed = glyph;
    // The metrics come from the slot of the face, so they must be read before another glyph is
    // loaded.
    placed.metrics = GetMetricsOfSlot(*g_FontEngine.face->glyph, samplingFactor);
    // The size is in pixels of the atlas, rounded up: a picture of 83 by 100 with factor 8 needs
    // 11 by 13.
    placed.glyphRect = {0, 0, bitmap.GetWidth(), bitmap.GetHeight()};
    placed.scale = 1.0F;
    if (!IsEmpty(placed.glyphRect) && !packer.Pack(placed))
        return false;
    glyph = placed;
    return true;
}

/// Adds glyphs to the atlas. Those that fit go from one list to the other.
static bool AddGlyphs(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                      dynamic_array<GlyphMarshallingStruct>& glyphsAdded, const GlyphRendering& rendering,
                      GlyphPackingMode packing, GlyphAtlasSpace& space, Texture2D* texture, bool uploads)
{
    glyphsAdded.clear();
    if (!g_FontEngine.face)
        return false;
    const LongOperation operation(LongOperation::kRendering);
    {
        const AtlasPixels pixels(texture);
        const ImageReference& atlas = pixels.GetImage();
        const SamplingSize size(rendering.mode);
        // Leaves the list of glyphs to add as it was. It also returns for a null texture, before
        // Apply could be reached.
        if (!IsGlyphAtlas(atlas, rendering.mode) || size.GetError() != 0)
            return false;

        AtlasPacker packer(space, rendering, packing, atlas.GetWidth(), atlas.GetHeight());
        GlyphJobs jobs(rendering, atlas, false);
        // An empty list makes this infinite, but then no glyph uses it.
        const float progress = 1.0F / float(glyphsToAdd.size());
        dynamic_array<GlyphMarshallingStruct> failures(kMemTempAlloc);
        for (GlyphMarshallingStruct& glyph : glyphsToAdd)
        {
            GlyphBitmap bitmap;
            if (PlaceGlyph(rendering.mode, size.GetFactor(), packer, glyph, bitmap))
            {
                glyphsAdded.push_back(glyph);
                jobs.Schedule(std::move(bitmap), glyph.glyphRect, progress);
            }
            else
                failures.push_back(glyph);
        }
        // Jobs may still be running here. They have copies of the pixels and places, so the list
        // can change. Glyphs that couldn't be loaded remain in it along with those that didn't
        // fit.
        glyphsToAdd = failures;
    }
    // The block has ended, so the jobs are done, the face has its size back and the pixels are
    // released.
    if (uploads)
        texture->Apply(false);
    return glyphsToAdd.empty();
}

void FontEngine::SetTextureUploadMode(bool uploadsAtOnce)
{
    // Just TryAddGlyphToTexture heeds this. After turning it off, its callers have to upload the
    // texture themselves.
    s_UploadsAtOnce = uploadsAtOnce;
}

bool FontEngine::TryAddGlyphToTexture(uint32_t index, const GlyphRendering& rendering, GlyphPackingMode packing,
                                      GlyphAtlasSpace& space, Texture2D* texture, GlyphMarshallingStruct& glyph)
{
    // Starts from the caller's glyph, so that PlaceGlyph can keep the values it doesn't set.
    dynamic_array<GlyphMarshallingStruct> toAdd({glyph}, kMemTempAlloc), added(kMemTempAlloc);
    toAdd[0].index = index;
    if (!AddGlyphs(toAdd, added, rendering, packing, space, texture, s_UploadsAtOnce))
        return false;
    // Success means that nothing is left to add, so the one glyph must be here.
    glyph = added[0];
    return true;
}

bool FontEngine::TryAddGlyphsToTexture(std::span<const uint32_t> indices, const GlyphRendering& rendering,
                                       GlyphPackingMode packing, GlyphAtlasSpace& space, Texture2D* texture,
                                       dynamic_array<GlyphMarshallingStruct>& glyphs)
{
    // Indices that fail remain in this local list. The caller can tell them from their absence in
    // `glyphs`.
    dynamic_array<GlyphMarshallingStruct> toAdd(kMemTempAlloc);
    for (const uint32_t index : indices)
        toAdd.push_back({{.index = index}});
    return AddGlyphs(toAdd, glyphs, rendering, packing, space, texture, true);
}

bool FontEngine::TryAddGlyphsToTextureMultiThread(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                                                  dynamic_array<GlyphMarshallingStruct>& glyphsAdded,
                                                  const GlyphRendering& rendering, GlyphPackingMode packing,
                                                  GlyphAtlasSpace& space, Texture2D* texture)
{
    return AddGlyphs(glyphsToAdd, glyphsAdded, rendering, packing, space, texture, true);
}

// --- Whole atlases ---

void FontEngine::ResetAtlasTexture(Texture2D* texture)
{
    const AtlasPixels pixels(texture);
    // Clears the memory without uploading it. A null texture has no data and is passed over.
    if (SharedTextureData* data = pixels.GetData(); data && data->GetImageData())
        memset(data->GetImageData(), 0, data->GetDataSize());
}

void FontEngine::RenderBufferToTexture(const Texture2D* source, const GlyphRendering& rendering, Texture2D* destination)
{
    ImageReference image;
    if (!source || !source->GetSharedTextureData() || !source->GetSharedTextureData()->GetImageReference(image, 0, 0))
        return;
    const AtlasPixels pixels(destination);
    const ImageReference& atlas = pixels.GetImage();
    // Both need one byte a pixel, whatever mode was asked for.
    if (!IsGlyphAtlas(image, kGlyphRenderAntiAliased) || !IsGlyphAtlas(atlas, kGlyphRenderAntiAliased))
        return;

    const bool isField = rendering.mode & (kGlyphRenderSampledFieldBit | kGlyphRenderSmoothFieldBit);
    GlyphBitmap bitmap;
    GrayPicture& picture = bitmap.picture;
    picture.width = image.GetWidth();
    picture.height = image.GetHeight();
    for (int32_t y = 0; y < picture.height; ++y)
    {
        const uint8_t* row = image.GetRowPtr(isField ? y : picture.height - 1 - y); // fields come out upside down
        picture.pixels.insert(picture.pixels.end(), row, row + picture.width);
    }
    // A larger picture gets a negative offset and is cut evenly: 100 pixels in an atlas of 64
    // begin at -18.
    const int32_t x = (atlas.GetWidth() - picture.width) / 2, y = (atlas.GetHeight() - picture.height) / 2;
    // For fields y is mirrored as well. It differs just when the free rows are odd: height 50 in
    // 101 gives 25 upright and 26 for a field. Modes that aren't fields count as anti-aliased
    // here, because a coloured mode would be refused by DrawGlyph. The factor stays 1, so sampled
    // fields don't shrink the picture.
    DrawGlyph(bitmap, {x, isField ? atlas.GetHeight() - picture.height - y : y, picture.width, picture.height},
              {rendering.padding, isField ? rendering.mode : kGlyphRenderAntiAliased}, atlas);
    destination->Apply(false);
}
