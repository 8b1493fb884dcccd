/*
 * Feeds damaged files of many formats to the code that reads them, and checks that the process
 * survives. Each entry of a table pairs a function that makes sound examples with one that reads
 * arbitrary bytes to the end, the way a game would. One test hands the examples to ReadDamaged,
 * which calls the reader with the bytes to try; the other gives each reader the sound files of
 * every kind in the table. Readers whose library wants a file write the bytes into the temporary
 * folder first. Most have no expectations of their own: a crash, a hang or a sanitizer's report is
 * the failure.
 */
#include "GameData/Archive.h"
#include "GameData/Film.h"
#include "GameData/Illumination.h"
#include "GameData/TileSet.h"
#include "Host/Enlighten/MaterialInput.h"
#include "Host/Enlighten/MultithreadCpuUpdateManager.h"
#include "Host/PropertyList.h"
#include "Host/Sound/Decoding/Decoder.h"
#include "Host/Sound/Decoding/SoundFile.h"
#include "Modules/AI/NavMesh/NavMeshQuery.h"
#include "Modules/AI/NavMesh/NavMeshTileFormat.h"
#include "Modules/Analytics/RemoteSettings/RemoteConfigStore.h"
#include "Modules/Analytics/Upload/EventContainer.h"
#include "Modules/FontEngine/OpenTypeLayout.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/ImageConversion/ImageDecoder.h"
#include "Modules/ImageConversion/ImageEncoders.h"
#include "Modules/TextRendering/Layout/Markup.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/VirtualTexturing/Kit/CpuCache.h"
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Modules/WebRequest/Transport/CookieCache.h"
#include "Modules/WebRequest/WebHeaderList.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileSystemEntry.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Runtime/Serialize/ParseJSON.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DamagedData.h"
#include "Tests/Support/NavMeshFloor.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/SoundFiles.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

// What is read by itself, from a game's own files, its players' or a server.

namespace
{
using Bytes = std::span<const uint8_t>;

// One row of the table below. Both functions are plain pointers, so the lambdas there can't
// capture anything; what a reader needs comes in through its arguments. A reader has to accept
// whatever bytes it gets, none at all included.
struct FileKind
{
    // Becomes the last part of the test's name, so it may hold only letters, digits and
    // underscores.
    const char* name;
    std::vector<std::string> (*getExamples)();
    void (*read)(Bytes file, const TemporaryFolder& folder);
};

// Keeps zeros within the file, as the length comes from the span and not from a terminator.
std::string ToText(Bytes file)
{
    return {file.begin(), file.end()};
}

// Reads the header first and decodes only if the size it claims is bearable.
void ReadPicture(Bytes file, const TemporaryFolder&)
{
    // The product is made in 64 bits, since two damaged 32-bit sides could overflow. The limit is
    // 1048576 pixels: 1024 x 1024 is still decoded, 1025 x 1024 is not. Without it a few changed
    // bytes would ask for gigabytes.
    const std::unique_ptr<ImageDecoder> decoder = ImageDecoder::Open(file);
    if (!decoder || int64_t(decoder->GetWidth()) * decoder->GetHeight() > 1 << 20)
        return;
    Image image(decoder->GetWidth(), decoder->GetHeight(), decoder->GetNaturalFormat());
    decoder->Decode(image);
}
// The same small picture once in each format, so that each decoder gets an example to start from.
std::vector<std::string> WritePictures()
{
    std::vector<std::string> files;
    Image image(4, 4, kFormatRGBA8_UNorm);
    // 4 x 4 pixels of four bytes each are these 64 bytes.
    memset(image.GetPixels(), 100, 64);
    for (const TextureEncodeFormat format : {kEncodePNG, kEncodeJPG, kEncodeEXR, kEncodeTGA})
    {
        dynamic_array<uint8_t> file;
        EncodeImage(image, format, 75, file);
        files.emplace_back(file.begin(), file.end());
    }
    return files;
}

// Reads past the end, then jumps back and reads again, because a decoder's state after the end is
// a case of its own.
void ReadSound(Bytes file, const TemporaryFolder&)
{
    std::unique_ptr<SoundKit::Decoder> decoder;
    SoundKit::Decoder::Open(std::make_unique<SoundKit::SoundFile>(file.data(), file.size()), decoder);
    // The channel count comes from the file and sizes the buffer below, so it has to be bounded
    // before it is multiplied.
    if (!decoder || decoder->m_Channels <= 0 || decoder->m_Channels > 64)
        return;
    // Each call asks for 1000 samples of every channel, so two channels need 2000 floats.
    std::vector<float> samples(1000 * size_t(decoder->m_Channels));
    for (int i = 0; i < 4; ++i)
        decoder->Read(samples.data(), 1000, SoundKit::kPCMFloat);
    // The examples are 480 samples long and the four reads ask for 4000, so this goes back from
    // the end to a place within the sound.
    decoder->Seek(100);
    decoder->Read(samples.data(), 1000, SoundKit::kPCMFloat);
}

/// Of one the pictures and names of most letters, or it would be too long.
std::vector<std::string> WriteFonts()
{
    // A font starts with 12 bytes, followed by 16 for each table: its tag, a checksum, its offset
    // and its length, four bytes each.
    constexpr size_t kDirectory = 12, kEntrySize = 16, kKept = 4000;
    std::ifstream file("/usr/share/fonts/truetype/liberation2/LiberationMono-Regular.ttf", std::ios::binary);
    const std::string font{std::istreambuf_iterator<char>(file), {}};
    // The low byte of the big-endian table count at offset 4. If the font isn't installed the
    // string is empty, and at() throws here instead of yielding a useless example.
    const auto tableCount = size_t(font.at(5));
    // The directory is copied whole and then corrected entry by entry, while the tables are
    // appended behind it.
    std::string result = font.substr(0, kDirectory + tableCount * kEntrySize);
    for (size_t i = 0; i < tableCount; ++i)
    {
        // Fetched anew for each table and not used after the append below, which may move the
        // string's memory.
        char* const entry = &result[kDirectory + i * kEntrySize];
        const bool isLong = !strncmp(entry, "glyf", 4) || !strncmp(entry, "post", 4);
        uint32_t place[2]; // and size
        memcpy(place, entry + 8, sizeof(place));
        // Offsets and lengths are big-endian in the file, hence the swaps both here and when they
        // are written back.
        const std::string table =
            font.substr(__builtin_bswap32(place[0]), isLong ? kKept : __builtin_bswap32(place[1]));
        // The table will start where the result ends now, so this has to be computed before the
        // table is appended.
        place[0] = __builtin_bswap32(uint32_t(result.size()));
        place[1] = __builtin_bswap32(uint32_t(table.size()));
        memcpy(entry + 8, place, sizeof(place));
        result += table;
        // Tables start at multiples of four: after 4001 bytes the next one begins at 4004. The
        // length in the entry stays that without padding.
        result.resize((result.size() + 3) / 4 * 4);
    }
    return {result};
}
// Asks for the records of each given type in turn, by folding over the comma operator.
template <class... Records>
void ReadFontRecords()
{
    (FontEngine::GetAllRecords<Records>(), ...);
}
// Goes through the font as a text component would: the face, some letters, then the layout tables
// that substitute and place glyphs.
void ReadFont(Bytes file, const TemporaryFolder&)
{
    // Even a font that is refused may leave something behind in the engine, so the engine is
    // destroyed below in either case and each file starts with a fresh one.
    if (FontEngine::LoadFontFaceFromMemory(file, 20) == FontEngine::kSuccess)
    {
        FaceInfo info;
        FontEngine::GetFaceInfo(info);
        Glyph glyph = {};
        for (const char letter : {'A', 'f', ' '})
            FontEngine::TryGetGlyphWithUnicodeValue(letter, 0, glyph);
        ReadFontRecords<SingleSubstitutionRecord, MultipleSubstitutionRecord, AlternateSubstitutionRecord,
                        LigatureSubstitutionRecord, ContextualSubstitutionRecord, ChainingContextualSubstitutionRecord,
                        GlyphAdjustmentRecord, GlyphPairAdjustmentRecord, MarkToBaseAdjustmentRecord,
                        MarkToMarkAdjustmentRecord>();
        uint32_t count = 0;
        FontEngine::GatherKerningOfGlyph(FontEngine::GetGlyphIndex('A'), count);
    }
    FontEngine::DestroyFontEngine();
}

// Plays the start of a film with the given kind of media, taking pictures and sound by turns.
template <VideoMediaKind kKind>
void ReadFilm(Bytes file, const TemporaryFolder& folder)
{
    folder.Write("film", ToText(file));
    const std::unique_ptr<VideoMedia> media = CreateVideoMedia(kKind);
    if (!media || !media->OpenRange("film", 0, 0, {}))
        return;
    // The picture is allocated from the size the file claims, so that is limited to 256 x 256. The
    // examples are 16 x 16, and a changed size up to the limit is still decoded.
    const VideoMediaInfo& info = media->GetInfo();
    if (info.width == 0 || info.height == 0 || info.width > 256 || info.height > 256)
        return;
    Image image(int(info.width), int(info.height), kFormatRGBA8_UNorm);
    VideoFrameInfo frame;
    dynamic_array<float> samples;
    // As many rounds as the examples have frames.
    for (int i = 0; i < 4; ++i)
    {
        media->ReadVideoFrame(image, frame);
        media->ReadAudioSamples(0, 1000, samples);
    }
}

// Opens the archive and reads the start of each node in it, which makes the storage unpack the
// blocks that lie there.
void ReadArchive(Bytes file, const TemporaryFolder& folder)
{
    folder.Write("archive", ToText(file));
    // Counted by reference: it is given back with Release at the end, also when opening failed,
    // and not deleted.
    auto* const storage = new ArchiveStorage;
    if (storage->Open(FileSystemEntry("archive")) == kArchiveOK && storage->EnsureOpen(true))
    {
        std::vector<uint8_t> buffer(1000);
        uint64_t read = 0;
        // A node's size is the file's claim. At most 1000 bytes are asked for, because the buffer
        // holds no more.
        for (const ArchiveNode& node : storage->GetNodes())
            storage->Read(node.offset, std::min<uint64_t>(node.size, buffer.size()), buffer.data(), read);
        storage->Close();
    }
    storage->Release();
}
// One archive for each way to pack a block.
std::vector<std::string> WriteArchives()
{
    using GameData::BlockKind;
    std::vector<std::string> files;
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::Stored, BlockKind::LZMA, BlockKind::StreamedLZMA})
    {
        GameData::Archive archive;
        archive.nodes = {{"lamps", std::string(300, 'a') + std::string(300, 'b'), 4}, {"lamps.resS", "123456"}};
        archive.blockKinds = {kind};
        // The first node alone has 600 bytes, so it spans three blocks and reading it has to cross
        // their borders.
        archive.blockSize = 250;
        files.push_back(archive.Bytes());
    }
    return files;
}

/// Of each level some tiles are asked for.
void ReadTileSet(Bytes file, const TemporaryFolder& folder)
{
    folder.Write("ground.gts", ToText(file));
    // The library is set up and shut down for every file, so no state of one damaged file reaches
    // the next.
    TileKit::Initialize(GetVTKitAllocator(), GetVTKitLogger());
    const TileKit::Transcoder* transcoder = nullptr;
    // Stays null if there is no such transcoder, and is handed on as it is.
    TileKit::FindTranscoder("quartzfast", transcoder);
    TileKit::ReadCallbacks& callbacks = GetVTKitReadCallbacks();
    {
        // This scope ends before Shutdown, so that the file and the cache are destroyed while the
        // library still exists.
        TileKit::TileFile tiles;
        TileKit::CpuCacheParams params;
        // The parameters of the cache are derived from the opened file, so a file that fails at
        // either step gets no cache.
        if (tiles.Open("ground.gts", callbacks) == TileKit::kOk &&
            TileKit::FillCpuCacheParams(tiles, 1 << 20, params) == TileKit::kOk)
        {
            TileKit::CpuCache cache(params, callbacks);
            for (uint32_t tile = 0; tile < 8; ++tile)
            {
                // The level runs from 0 to 3 twice while the tile number goes on, so tile 5 is
                // asked for in level 1. Small levels don't have that many tiles, which tries
                // requests beyond their edge too.
                const uint32_t page = cache.Read(1, TileKit::PackEntry(0, tile % 4, tile, 0), tiles, transcoder);
                // The page is being loaded until an update finds it finished. Without a page there
                // is nothing to wait for.
                while (page != TileKit::kNoPage && cache.GetState(page) == TileKit::CpuCache::kBusy)
                    cache.Update();
            }
        }
    }
    TileKit::Shutdown();
    // The next file gets the same name, so the handle to this one must not stay in the cache of
    // open files.
    GetAsyncReadManager().CloseAllCachedFiles();
}
std::vector<std::string> WriteTileSets()
{
    std::vector<std::string> files;
    for (const bool isCompressed : {true, false})
        files.push_back(GameData::TileSetFile({.stacks = {{"ground", 40, 30, {std::string(4800, 'x')}}},
                                               .innerTileSize = 16,
                                               .border = 2,
                                               .isCompressed = isCompressed}));
    return files;
}

/// A wall's part of a lightmap.
struct LitWall final : Enlighten::IGpuTexture, Enlighten::IGpuTextureUpdater
{
    // It lives on the stack of ReadRealtimeLight, so releasing it frees nothing.
    void Release() override {}
    IGpuTextureUpdater* GetUpdater() override { return this; }
    void* GetData() override { return texels; }
    // Four texels of four bytes, thus 16 bytes from one row to the next.
    uint32_t GetRowPitch() const override { return sizeof(texels[0]); }
    bool HasFormat(uint32_t) const override { return true; }

    // Room for 4 x 4 texels and no more. ReadRealtimeLight checks the size of a system's output
    // against this before it lets one write here.
    uint32_t texels[4][4] = {};
};

// The last two numbers are the resolution, which matches the texels of LitWall.
const GameData::LitRectangle kWall{"wall", {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 4, 4};

/// The first byte tells which of the wall's files it is.
std::vector<std::string> WriteRealtimeLight()
{
    std::vector<std::string> files;
    // The size before the append is the index of the file, so the examples start with 0, 1, 2 and
    // so on. ReadRealtimeLight counts in the same order.
    for (const auto& [path, bytes] : GameData::Illumination({kWall}))
        files.push_back(char(files.size()) + bytes);
    return files;
}
// Writes the whole set of files with one of them replaced, loads it, and lets the wall be lit for
// some updates.
void ReadRealtimeLight(Bytes file, const TemporaryFolder& folder)
{
    // Made once, as it is the same for every damaged file.
    static const std::map<std::string, std::string> s_Sound = GameData::Illumination({kWall});
    if (file.empty())
        return;
    size_t index = 0;
    // The remainder keeps a damaged first byte within the set: with five files, a 7 means the one
    // with index 2. All files are written each time, which also repairs the one that was replaced
    // before.
    for (const auto& [path, bytes] : s_Sound)
        folder.Write(path, index++ == file[0] % s_Sound.size() ? ToText(file.subspan(1)) : bytes);
    const GIKit kit;
    RadiosityDataManager data;
    SortedHashSet<Hash128> systems;
    // The data is stored and looked up under this hash, so the loader is asked for just this one
    // system.
    const auto hash = std::bit_cast<Hash128>(kWall.DataHash());
    systems.Add(hash);
    LoadSystemData(data, 0, folder.GetPath().c_str(), systems);
    data.CommitPending(0);
    // Null when the loader refused the data, which is a good outcome here.
    RadiosityData* const wall = data.FindRadiosityData(hash);
    if (!wall)
        return;
    // Declared before the manager, so it is destroyed after it: the manager's systems write into
    // it until then.
    LitWall output;
    Enlighten::MultithreadCpuUpdateManager manager({Enlighten::kOutputRGB9E5});
    Enlighten::CpuSystem* const system = manager.AllocateSystem(wall->inputWorkspace, wall->visibilityData);
    uint32_t width = 0, height = 0;
    // The albedo has to be in its buffer before that is given to the system as material input. A
    // row is its width times four bytes.
    if (uint8_t* const albedo = wall->GetAlbedoTextureData(); albedo && wall->GetAlbedoTextureSize(width, height))
        Enlighten::InitialiseAlbedoBufferFromTexture(wall->materialData, {albedo, width, height, width * 4},
                                                     wall->GetAlbedoBuffer());
    // The size is checked first, since output larger than 4 x 4 would run over the texels of
    // LitWall. AddSystem comes last and hands the system to the manager.
    if (system && wall->systemCore->outputWidth <= 4 && wall->systemCore->outputHeight <= 4 &&
        manager.AllocateSystemSolutionSpace(*system, wall->systemCore, {&output, nullptr}) && manager.AddSystem(system))
    {
        system->SetMaterialInput(wall->GetAlbedoBuffer(), wall->GetEmissiveBuffer());
        Enlighten::InputLight sun;
        sun.kind = Enlighten::kDirectionalLight;
        sun.direction[2] = 1;
        std::ranges::fill(sun.color, 1.0F);
        manager.AddLight(sun);
        for (int i = 0; i < 3; ++i)
            manager.Update();
    }
    else if (system)
        manager.ReleaseSystem(system);
}

/// Somebody looks for a way through it.
void ReadGround(Bytes file, const TemporaryFolder&)
{
    NavMeshTileLayout tile;
    // The order matters: the file must be long enough for a header before the layout is read, and
    // only with a layout is there a header to compare the size with. The consistency check then
    // follows the indices within the tile.
    if (file.size() < sizeof(NavMeshTileHeader) || !GetTileDataLayout(file.data(), tile) ||
        GetTileDataSize(*tile.m_Header) != file.size() || !IsTileDataConsistent(tile))
        return;
    NavMeshFloor floor(8);
    floor.Add(ToText(file));
    // A sound neighbour. Tiles are 8 wide, so the way from x = 1.5 to 14.5 crosses the border at 8
    // and uses the links between the two.
    floor.Add(GameData::FloorTile(1, 0, 8));
    floor.FindCorners({1.5F, 0, 1.5F}, {14.5F, 0, 6.5F});
}

/// The library takes the same texts, but for numbers that no double holds.
void ReadJSON(Bytes file, const TemporaryFolder&)
{
    std::string text = ToText(file);
    core::string buffer;
    JSONDocument document, expected;
    // Has to come before the other parser, which works in place and overwrites the text. For the
    // same reason the message below makes the text anew from the file.
    const rapidjson::ParseResult result = ParseJSON(text.c_str(), buffer, document);
    expected.ParseInsitu<rapidjson::kParseNanAndInfFlag | rapidjson::kParseIterativeFlag>(text.data());
    if (result.Code() != rapidjson::kParseErrorNumberTooBig)
    {
        EXPECT_EQ(result.IsError(), expected.HasParseError()) << ToText(file);
    }
}

/// What comes out of it can be saved again, and is the same then.
void ReadSavedGame(Bytes file, const TemporaryFolder&)
{
    // Each text is read as both classes, so one that suits neither of them well is tried too.
    for (const char* const name : {"Game.StoredFields", "Game.Graph"})
    {
        const ScriptingClassPtr savedClass = TestScripts::FindGameClass(name);
        ScriptingExceptionPtr exception = nullptr;
        const ScriptingObjectPtr game = FromJson(ToText(file).c_str(), nullptr, savedClass, exception);
        if (!game)
            continue;
        // What a damaged text yields may differ from the text, but once saved it has to be stable:
        // reading and saving it again gives the same.
        const core::string saved = ToJson(game, false);
        const ScriptingObjectPtr copy = FromJson(saved, nullptr, savedClass, exception);
        EXPECT_TRUE(copy && ToJson(copy, false) == saved) << saved.c_str();
    }
}

const FileKind kFiles[] = {
    {"JSON",
     []
     {
         // The second text holds numbers at the edges: the largest unsigned and the smallest
         // signed 64-bit integer, two that aren't finite, and one too small for a double.
         return std::vector<std::string>{R"({"a": [1, -2.5e3, true, null, "x\n\u00e4"], "b": {"c": 0.125, "": []}})",
                                         R"([18446744073709551615, -9223372036854775808, NaN, -Infinity, 1e-400])"};
     },
     &ReadJSON},
    {"SavedGames",
     []
     {
         // The first text has a field for many kinds of values, among them 9223372036854775808,
         // one more than a signed 64-bit integer holds. The second is a graph with a cycle: object
         // 5 leads to 6 and 6 back to 5, and -2 has no entry in the list.
         return std::vector<std::string>{
             R"({"inherited":99,"aBool":true,"aChar":65,"aULong":9223372036854775808,"aFloat":0.1,"text":"a\n","mood":1,)"
             R"("color32":{"r":1,"g":2,"b":3,"a":4},"layers":{"serializedVersion":"2","m_Bits":32},"ints":[1,2],)"
             R"("hash":{"serializedVersion":"2","Hash":"0123456789abcdef0123456789abcdef"},"property":{"id":"42"},)"
             R"("curve":{"serializedVersion":"2","m_Curve":[{"time":1.0,"value":2.0}]},"bools":[true],"texts":["",null],)"
             R"("segment":{"id":7,"to":{"place":{"y":4.0}}},"items":[{"price":7,"name":"x"}],"segments":[{"id":1},{}]})",
             R"({"first":{"rid":5},"others":[{"rid":6},{"rid":-2}],"references":{"version":2,"RefIds":[)"
             R"({"rid":5,"type":{"class":"Node","ns":"Game","asm":"Game"},"data":{"value":1,"next":{"rid":6}}},)"
             R"({"rid":6,"type":{"class":"Leaf","ns":"Game","asm":"Game"},"data":{"value":2,"next":{"rid":5}}}]}})"};
     },
     &ReadSavedGame},
    {"PropertyLists",
     []
     {
         // One list as the host writes it, and one by hand with a truth value and data, which the
         // first lacks.
         return std::vector{
             Host::EncodePropertyList({{"Volume", 0.5}, {"Lives", int64_t(3)}, {"Name", std::string("Ada")}}),
             std::string("<plist version=\"1.0\"><dict><key>Is</key><true/><key>Bits</key>"
                         "<data>AAECAwQ=</data></dict></plist>")};
     },
     [](Bytes file, const TemporaryFolder&) { Host::DecodePropertyList(ToText(file)); }},
    {"RemoteSettings",
     [] { return std::vector<std::string>{R"({"prefs": {"boxes": 12, "list": [1, 2.5, "\u00e4"]}})"}; },
     [](Bytes file, const TemporaryFolder&)
     {
         auto* const store = new RemoteConfigStore;
         store->ApplyResponse(ToText(file).c_str(), false, true, 200);
         store->Release();
     }},
    {"Markup",
     [] { return std::vector<std::string>{"<b>bold</b><size=30>big</size><color=#ff00ff>x</color><quad x=0.1 />"}; },
     [](Bytes file, const TemporaryFolder&)
     {
         // Each byte becomes one UTF-16 unit, so the characters here stay below 256.
         const std::vector<uint16_t> text(file.begin(), file.end());
         dynamic_array<MarkupTag> tags;
         dynamic_array<MarkupLink> links;
         ParseMarkup(text.data(), text.size(), tags, links);
     }},
    {"WebHeaders",
     [] { return std::vector<std::string>{"Content-Type: text/html\r\nSet-Cookie: a=b; path=/\r\nX: 1\r\n\r\n"}; },
     [](Bytes file, const TemporaryFolder&)
     {
         WebHeaderList headers;
         ParseHeaderLines(headers, ToText(file).c_str());
         for (const WebHeaderList::Header& header : headers)
             headers.Find(header.name);
     }},
    {"Cookies", [] { return std::vector<std::string>{"example.com\tTRUE\t/lamps\tFALSE\t0\tcolour\tred"}; },
     [](Bytes file, const TemporaryFolder&)
     {
         CookieCache cache;
         // The same domain and path as in the example, so that clearing finds the cookie if it
         // survived the damage.
         const core::string domain = "example.com", path = "/lamps";
         cache.Merge(cache.TakeSnapshot(), {ToText(file).c_str()});
         cache.Clear(&domain, &path);
     }},
    {"SavedEvents",
     []
     { return std::vector<std::string>{"(s)|{\"session\":1}\n(g)|events\n(5){\"type\":\"a\"}\n{\"type\":\"b\"}\n"}; },
     [](Bytes file, const TemporaryFolder& folder)
     {
         // The path is made of the two names that Load gets below, the folder of all events and
         // that of one container.
         folder.Write("events/17.0a1b2c3d/e", ToText(file));
         EventContainer().Load("events", "17.0a1b2c3d");
     }},
    {"Pictures", &WritePictures, &ReadPicture},
    {"Sounds",
     []
     {
         const TestSamples tone = MakeTone(600, 480);
         return std::vector{WriteWAV(tone), WriteWAV(tone, 32), WriteSoundFile(tone, "ogg"),
                            WriteSoundFile(tone, "mp3")};
     },
     &ReadSound},
    {"Fonts", &WriteFonts, &ReadFont},
    {"Films",
     []
     {
         return std::vector{GameData::Film({.width = 16, .height = 16, .frameCount = 4}),
                            GameData::Film({.width = 16, .height = 16, .frameCount = 4, .hasAlpha = true})};
     },
     &ReadFilm<kVideoMediaWebM>},
    {"PlatformFilms",
     []
     {
         // 4000 samples of silence, as many as the four rounds of ReadFilm ask for.
         GameData::FilmDescription film = {.width = 16, .height = 16, .frameCount = 4};
         film.sounds = {{.samples = std::vector<float>(4000)}};
         return std::vector{GameData::PlatformFilm(film, "mp4", "libx264"),
                            GameData::PlatformFilm(film, "mov", "qtrle")};
     },
     &ReadFilm<kVideoMediaPlatform>},
    {"Archives", &WriteArchives, &ReadArchive},
    {"TileSets", &WriteTileSets, &ReadTileSet},
    {"RealtimeLight", &WriteRealtimeLight, &ReadRealtimeLight},
    {"Ground",
     [] {
         // A plain floor of 8 x 8, and a small one whose cells are given as rows of characters.
         return std::vector{GameData::FloorTile(0, 0, 8).Bytes(), GameData::FloorTile(0, 0, 2, {"#0", "01"}).Bytes()};
     },
     &ReadGround},
};

// The temporary folder that the readers write to is inherited.
struct DamagedFilesTest : testing::TestWithParam<FileKind>, ScriptingSystem
{
    CapturedLog log;
};
} // namespace

TEST_P(DamagedFilesTest, EndNothing)
{
    ReadDamaged(GetParam().getExamples(),
                [this](Bytes file)
                {
                    GetParam().read(file, folder);
                    // Damaged files may cause messages. They are taken after each case so that
                    // none is left for the next.
                    log.TakeText();
                });
}
// The names of the kinds make the names of the tests, so that one kind can be chosen with a
// filter.
INSTANTIATE_TEST_SUITE_P(, DamagedFilesTest, testing::ValuesIn(kFiles),
                         [](const auto& info) { return std::string(info.param.name); });

/// Somebody gave a file the wrong name, or a server sent a page in its place.
TEST_P(DamagedFilesTest, OtherKindsEndNothing)
{
    // The kind's own examples are among them, undamaged.
    for (const FileKind& other : kFiles)
        for (const std::string& file : other.getExamples())
        {
            // Tells in a failure's message whose file was read.
            SCOPED_TRACE(other.name);
            GetParam().read({reinterpret_cast<const uint8_t*>(file.data()), file.size()}, folder);
            log.TakeText();
        }
}
