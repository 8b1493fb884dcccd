/*
 * Runs random sequences of downloads, cache changes and failures against the real download
 * handler, and checks the text of every bundle a script receives. A Transfer goes from Start
 * through Send to End, or is cut short, and Take turns it into an open bundle or a null result.
 * The mayFail mark and IsAlone decide whether a null result is a fault. Change performs one step;
 * FindFault then settles everything and tests that all editions can still be downloaded and
 * cached. Strings returned by these methods are empty on success and describe the fault otherwise.
 */
#include "GameData/Text.h"
#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/Tests/AssetBundleSystem.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Modules/WebRequestAssetBundle/DownloadHandlerAssetBundle.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Mono/TextAsset.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Tests/Support/ToldStory.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>

// Bundles of several versions come from a server, several at a time, while caches are cleared, are full, or change, and
// while servers and disks give up in the middle. Scripts get the version that they asked for, or none.

namespace
{
constexpr int kBundles = 2, kVersions = 3;

// One version of a bundle. The checksum covers the contents of the archive's nodes, not the
// compressed bytes that are sent.
struct Edition
{
    std::string name, text, bytes;
    Hash128 version;
    uint32_t crc;
};

// A download that no script has taken yet. Once isOver is set, no more data may be sent. mayFail
// is never taken back, since an earlier obstacle can still show up as a missing bundle later.
struct Transfer
{
    SharedObjectRef<DownloadHandlerAssetBundle> handler;
    const Edition* edition;
    size_t sent = 0;
    bool isOver = false;
    bool mayFail = false;
};

struct DownloadStoriesTest : testing::Test, AssetBundleSystem
{
    DownloadStoriesTest()
    {
        // A fixed seed gives the same texts in every run.
        std::mt19937 random(1);
        for (int i = 0; i < kBundles * kVersions; ++i)
        {
            // Editions 0 to 2 are street and 3 to 5 are park, all with the same asset path. Seven
            // characters identify an edition in messages: "street0" fits exactly, while "park3"
            // takes two random letters along.
            const std::string name = i / kVersions ? "park" : "street";
            std::string text = name + std::to_string(i);
            for (int letter = 0; letter < 9000; ++letter) // several blocks, whatever the compression
                text += char('a' + random() % 26);
            GameData::AssetBundle bundle(name);
            bundle.AddAsset("assets/rules.txt", bundle.assets.Add(GameData::TextAsset("Rules", text)));
            GameData::Archive archive = bundle.ToArchive();
            constexpr GameData::BlockKind kKinds[] = {GameData::BlockKind::LZ4, GameData::BlockKind::StreamedLZMA,
                                                      GameData::BlockKind::Stored};
            // The remainder picks the compression, so both names occur in all three kinds: 0 and 3
            // use LZ4, 1 and 4 LZMA, 2 and 5 none.
            archive.blockKinds = {kKinds[i % kVersions]};
            archive.blockSize = 4000;
            uint32_t crc = CRC32Begin();
            for (const GameData::ArchiveNode& node : archive.nodes)
                crc = CRC32Update(crc, node.bytes.data(), node.bytes.size());
            // The first half of the version is 1, so it never equals the empty hash that Start
            // passes for bundles not to be kept.
            editions.push_back({name, text, archive.Bytes(), {{1, uint64_t(i)}}, CRC32End(crc)});
        }
        // Writing beyond the file size limit raises this signal, which would end the process by
        // default. Ignored, it lets the write fail with an error, as on a full disk.
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &usualLimit);
    }
    ~DownloadStoriesTest() override { signal(SIGXFSZ, SIG_DFL); }

    /// `bytes`: how large files may become.
    void SetDiskFull(bool isFull, rlim_t bytes = 0)
    {
        isDiskFull = isFull;
        // Only the soft limit changes. The hard limit stays, so that the process may raise the
        // soft one again.
        const rlimit limit = {isFull ? bytes : usualLimit.rlim_cur, usualLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        // Transfers already under way may have hit the limit, and stay excused when there is room
        // again.
        for (Transfer& transfer : transfers)
            transfer.mayFail |= isFull;
    }

    // The returned reference points into the transfers vector and holds only until an element is
    // added or removed.
    Transfer& Start(const Edition& edition, bool isKept, uint32_t crc, bool loadsAutomatically)
    {
        const std::string url = "http://server/" + edition.name;
        Transfer& transfer = transfers.emplace_back(
            Transfer{Adopt(NewWithLabel<DownloadHandlerAssetBundle>(kMemWebRequest, kMemWebRequest, url, "",
                                                                    isKept ? edition.version : Hash128(), crc)),
                     &edition});
        // A checksum of 0 asks for no check, so only a wrong nonzero one excuses a failure.
        transfer.mayFail = isDiskFull || (crc != 0 && crc != edition.crc);
        transfer.handler->SetLoadsAutomatically(loadsAutomatically);
        // Nothing to transfer means that a cache has the bundle. No data will come, so the
        // transfer is finished here and the caller sees isOver.
        if (transfer.handler->OnStartDownload() == kWebErrorNothingToTransfer)
            End(transfer);
        return transfer;
    }
    void End(Transfer& transfer)
    {
        // Judged before the handler completes and may load the bundle. Another bundle of the same
        // name, of whatever version, can stand in the way.
        transfer.mayFail |= transfer.handler->LoadsAutomatically() && !IsAlone(transfer);
        transfer.handler->OnContentReceived();
        transfer.handler->CompleteContent();
        transfer.isOver = true;
    }
    /// Returns false when the handler wants no more.
    static bool Send(Transfer& transfer, size_t count)
    {
        const std::string& bytes = transfer.edition->bytes;
        // Callers pass SIZE_MAX for the rest. If earlier parts already sent everything, the count
        // is 0, which still passes as accepted and lets the caller end the transfer.
        count = std::min(count, bytes.size() - transfer.sent);
        const auto* next = reinterpret_cast<const uint8_t*>(bytes.data()) + transfer.sent;
        transfer.sent += count;
        if (transfer.handler->OnReceiveData(next, count) == count)
            return true;
        // The refused transfer stays in the list for a script to take. mayFail is left alone, so a
        // refusal without a known cause becomes a fault in Take.
        transfer.handler->OnAbort();
        transfer.isOver = true;
        return false;
    }

    // Compares names, not versions: street0 is not alone while street1 is open. Finished transfers
    // count too, as their handlers may have loaded a bundle already.
    bool IsAlone(const Transfer& transfer) const
    {
        for (const Transfer& other : transfers)
            if (&other != &transfer && other.isOver && other.edition->name == transfer.edition->name)
                return false;
        for (const auto& [bundle, edition] : open)
            if (edition->name == transfer.edition->name)
                return false;
        return true;
    }
    /// A script asks for the bundle.
    std::string Take(size_t index)
    {
        Transfer& transfer = transfers[index];
        // Editions outlive the transfer, so this reference stays good after the erase below,
        // whereas the one to the transfer does not.
        const Edition& edition = *transfer.edition;
        // Must be worked out before the bundle is requested and added to the open ones, which
        // would change the answer.
        const bool mustCome = !transfer.mayFail && IsAlone(transfer);
        AssetBundle* const bundle = transfer.handler->GetAssetBundle();
        // Copied into a string of its own, because the erase drops this transfer's hold on the
        // handler.
        const std::string message = transfer.handler->GetErrorMessage().c_str();
        transfers.erase(transfers.begin() + ptrdiff_t(index));
        if (!bundle)
            return mustCome ? edition.text.substr(0, 7) + " doesn't come: " + message : "";
        open.emplace_back(bundle, &edition);
        // The bundle now occupies its name, so the others of that name that load by themselves are
        // excused from here on.
        for (Transfer& other : transfers) // may have begun to load
            other.mayFail |= other.handler->LoadsAutomatically() && other.edition->name == edition.name;
        return CheckText(*bundle, edition);
    }
    static std::string CheckText(const AssetBundle& bundle, const Edition& edition)
    {
        const auto range = bundle.GetPathRange("assets/rules.txt");
        const auto* rules =
            range.begin() == range.end()
                ? nullptr
                : dynamic_object_cast<TextAsset>(Object::IDToPointer(range.begin()->second.asset.GetInstanceID()));
        // Tells a wrong version from a missing asset: the first message names both editions, the
        // second only the expected one.
        return rules && rules->GetScriptText() == edition.text.c_str() ? ""
               : rules ? edition.text.substr(0, 7) + " is " + rules->GetScriptText().substr(0, 7).c_str()
                       : edition.text.substr(0, 7) + " has no rules";
    }
    void Close(size_t index, bool destroysAssets)
    {
        UnloadAssetBundle(*open[index].first, destroysAssets);
        open.erase(open.begin() + ptrdiff_t(index));
    }

    std::string Change(ToldStory& story);
    std::string FindFault();

    // Filled by the constructor and not resized afterwards, because transfers and open bundles
    // keep pointers to the elements.
    std::vector<Edition> editions;
    std::vector<Transfer> transfers;
    std::vector<std::pair<AssetBundle*, const Edition*>> open;
    rlimit usualLimit;
    bool isDiskFull = false;
};

// Performs one random step. A step that doesn't apply to the current state does nothing and
// returns an empty string, which counts as success.
std::string DownloadStoriesTest::Change(ToldStory& story)
{
    const Edition& edition = editions[size_t(story.Pick(int(editions.size())))];
    const size_t index = transfers.empty() ? 0 : size_t(story.Pick(int(transfers.size())));
    const bool flag = story.Toss();
    CachingManager& caches = GetCachingManager();
    // The values 0 to 4 have no case of their own and start a download; 5 to 9 move a transfer on
    // or take it.
    switch (const int what = story.Pick(20))
    {
    default:
    {
        const bool isKept = story.Pick(5) != 0, isAutomatic = story.Pick(3) == 0;
        const uint32_t crc = story.Pick(8) == 0 ? 77 : flag ? edition.crc : 0;
        // Keeps at most four transfers at a time.
        if (transfers.size() > 3)
            return "";
        const Transfer& transfer = Start(edition, isKept, crc, isAutomatic);
        story.Tell("%.7s is asked for%s%s%s%s", edition.text.c_str(), isKept ? "" : ", not to be kept",
                   crc == 77 ? ", with a wrong checksum" : "", isAutomatic ? ", loaded at once" : "",
                   transfer.isOver ? ": it lies in a cache" : "");
        return "";
    }
    case 5:
    case 6:
    case 7:
    case 8:
    case 9:
        if (transfers.empty())
            return "";
        if (Transfer& transfer = transfers[index]; !transfer.isOver)
        {
            // 5 and 6 send a part of up to 3999 bytes, 7 to 9 the rest. Only the rest ends a
            // transfer, even if the parts already reached the last byte.
            const bool isAll = what > 6;
            story.Tell("%s of %.7s comes", isAll ? "the rest" : "a part", transfer.edition->text.c_str());
            if (Send(transfer, isAll ? SIZE_MAX : size_t(story.Pick(4000))) && isAll)
                End(transfer);
        }
        else
        {
            story.Tell("a script takes %.7s", transfer.edition->text.c_str());
            return Take(index);
        }
        return "";
    case 10:
        if (transfers.empty() || transfers[index].isOver)
            return "";
        story.Tell("the way from the server breaks for %.7s", transfers[index].edition->text.c_str());
        transfers[index].handler->OnAbort();
        transfers.erase(transfers.begin() + ptrdiff_t(index));
        return "";
    case 11:
    case 12:
    case 13:
        if (open.empty())
            return "";
        story.Tell("a bundle is closed%s", flag ? ", with its assets" : "");
        Close(size_t(story.Pick(int(open.size()))), flag);
        return "";
    case 14:
        story.Tell(flag ? "the caches are cleared" : "other versions of %.7s are cleared", edition.text.c_str());
        flag ? caches.ClearCache() : caches.ClearCachedVersions(edition.name, edition.version, true);
        return "";
    case 15:
        story.Tell("the cache may hold %s", flag ? "10 KB" : "everything");
        // A text alone has over 9000 letters, so the small limit is close to one uncompressed
        // edition. It doesn't set mayFail: a bundle that finds no room in the cache must still
        // reach the script.
        caches.GetDefaultCache()->SetMaximumAvailableDiskSpace(flag ? 10'000 : 1'000'000'000);
        return "";
    case 16:
        if (isDiskFull)
        {
            story.Tell("the disk has room again");
            SetDiskFull(false);
            return "";
        }
        // A limit of 0 stops files from growing at all; one up to 8999 bytes lets a write begin
        // and break off midway.
        SetDiskFull(true, flag ? 0 : rlim_t(story.Pick(9000)));
        story.Tell("the disk is full");
        return "";
    case 17:
        if (caches.GetCacheCount() < 2)
            caches.AddCache("second cache", false);
        story.Tell("bundles are kept in cache %d", flag);
        caches.SetCurrentCacheForWriting(caches.GetCacheAt(flag));
        return "";
    case 18:
        // A restart is played only when no handler or bundle is left. Background work is finished
        // first, since it may still need the manager, and later steps fetch the manager anew.
        if (!open.empty() || !transfers.empty())
            return "";
        story.Tell("the game starts again");
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        DestroyCachingManager();
        return "";
    case 19:
        story.Tell("a frame passes");
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        GetPreloadManager().UpdatePreloading();
        return "";
    }
}

// Brings the system to rest, then downloads all editions twice. It also leaves the caches empty
// for the next story, which runs in the same fixture.
std::string DownloadStoriesTest::FindFault()
{
    SetDiskFull(false);
    // Handlers are released before the waiting, so that work left over from them is finished too.
    // Bundles are unloaded only after pending loads have ended.
    transfers.clear();
    GetBackgroundJobQueue()->CompleteAllJobs();
    GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    UnloadAllAssetBundles(true); // nobody may have taken some
    // The pointers in this list went stale with the unloading above.
    open.clear();
    GetCachingManager().GetDefaultCache()->SetMaximumAvailableDiskSpace(1'000'000'000);
    // The first round may download or use what the story left in a cache. In the second, a start
    // that doesn't finish at once means that the bundle wasn't kept.
    for (const bool mustLieInCache : {false, true})
        for (const Edition& edition : editions)
        {
            Transfer& transfer = Start(edition, true, 0, false);
            if (!transfer.isOver)
            {
                if (mustLieInCache)
                    return edition.text.substr(0, 7) + " is not in the cache";
                // If the handler refuses the data, Take reports it, because nothing excuses a
                // failure here.
                if (Send(transfer, SIZE_MAX))
                    End(transfer);
            }
            if (const std::string fault = Take(0); !fault.empty())
                return "in the end, " + fault;
            // Closed at once, so that the next edition of the same name is alone again.
            Close(0, true);
        }
    const core::string temporary = GetCachesFolder("Temp");
    if (!std::filesystem::is_empty(temporary.c_str()))
        return "something is left of a download";
    // Clearing must succeed now that no bundle is open; a refusal means that one is still counted
    // as in use.
    return GetCachingManager().ClearCache() ? "" : "a bundle counts as open for good";
}
} // namespace

TEST_F(DownloadStoriesTest, ScriptsGetWhatTheyAskedFor)
{
    TellStories({.count = 40, .length = 30},
                [this](ToldStory& story)
                {
                    std::string fault;
                    while (fault.empty() && story.NextStep())
                        fault = Change(story);
                    // Runs after a fault as well, to settle the state for the next story. It can
                    // return early with a transfer left, hence the clearing that follows.
                    const std::string inTheEnd = FindFault();
                    transfers.clear();
                    // Taken after every story, so that the messages shown with a fault belong to
                    // that story alone.
                    const std::string text = log.TakeText();
                    return fault.empty() && inTheEnd.empty() ? "" : fault + inTheEnd + "\n" + text;
                });
}
