/*
 * Feeds a reader with randomly damaged copies of example data, and aborts the process at the first
 * failure. ReadDamaged copies an example, lets a Damager change it one to four times, stores it
 * through a CaseFile and only then hands it to the reader under an alarm. Cases that reach new
 * branches, as EngineTrace tells, join the examples and are damaged further. The file is removed
 * when the run ends normally, so one that is found at the start holds the case that ended an
 * earlier process.
 */
#include "Tests/Support/DamagedData.h"

#include "TestFolders.h"
#include "Tests/Support/EngineTrace.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <sys/time.h>
#include <unistd.h>

extern "C" const char* __asan_default_options() // what is in ASAN_OPTIONS holds over these
{
    // A damaged size that asks for more than 250 MB ends the process with a report instead of
    // returning null, and abort() prints a stack as well, which is what the alarm and failed tests
    // rely on.
    return "allocator_may_return_null=0:intercept_tls_get_addr=0:handle_abort=1:quarantine_size_mb=16:"
           "max_allocation_size_mb=250:hard_rss_limit_mb=3000";
}

namespace
{
constexpr size_t kLongest = 1 << 16;
constexpr int kSeconds = 20; ///< of the processor, for one case

class Damager
{
public:
    explicit Damager(uint32_t seed) : m_Random(seed) {}

    // Returns a number below count, or 0 for a count of 0, which would otherwise be a division by
    // zero. Place 0 is valid even in an empty string, so erase, insert and substr don't throw.
    size_t Pick(size_t count) { return count ? m_Random() % count : 0; }

    void Damage(std::string& bytes, const std::string& other)
    {
        const size_t place = PickPlace(bytes.size()), length = 1 + Pick(32);
        // Of ten equal chances, two go to strange numbers, two to numbers from comparisons, and
        // one to each other kind of damage.
        switch (Pick(10))
        {
        case 0:
            return bytes.resize(place);
        case 1:
            bytes.erase(place, length);
            return;
        case 2:
            bytes.insert(place, length, char(m_Random()));
            return;
        case 3:
            bytes.insert(place, other, PickPlace(other.size()), length);
            return;
        case 4:
            return Write(bytes, place, other.substr(PickPlace(other.size()), length));
        case 5:
        case 6:
            // Half of the numbers go to a multiple of 4, where fields often lie: place 7 becomes
            // 4.
            return WriteNumber(bytes, Pick(2) ? place : place & ~size_t(3), PickStrange(), 4);
        case 7:
        case 8:
            return PassComparison(bytes);
        default:
            if (!bytes.empty())
                bytes[std::min(place, bytes.size() - 1)] ^= char(1 << Pick(8));
        }
    }

private:
    /// Prefers the beginning of the data, which tells how the rest is read.
    size_t PickPlace(size_t size) { return Pick(Pick(2) ? size : std::min<size_t>(size, 100)); }

    static void Write(std::string& bytes, size_t place, const std::string& part)
    {
        // Overwrites, and lengthens the data if the part reaches beyond their end: 4 bytes at
        // place 8 of 10 replace the last 2 and leave 12.
        bytes.replace(place, std::min(part.size(), bytes.size() - place), part);
    }
    static void WriteNumber(std::string& bytes, size_t place, uint64_t number, size_t width)
    {
        // Takes the first bytes of the number in memory, which are its low ones on a little-endian
        // machine.
        Write(bytes, place, std::string(reinterpret_cast<const char*>(&number), width));
    }

    /// Picks a number that nobody expects as a count, a size or a coordinate.
    uint32_t PickStrange()
    {
        constexpr float kFloats[] = {-1, 1e-40F, 1e10F, 3e38F, INFINITY, NAN};
        const uint32_t power = 1U << Pick(32);
        // For a power of 16 the list has 16, 15 and 0xFFFFFFF0 beside the others, so it touches
        // both sides of a limit and small negative values.
        const uint32_t numbers[] = {0,
                                    power,
                                    power - 1,
                                    ~0U,
                                    uint32_t(Pick(40)),
                                    uint32_t(m_Random()),
                                    0U - power,
                                    std::bit_cast<uint32_t>(kFloats[Pick(std::size(kFloats))])};
        return numbers[Pick(std::size(numbers))];
    }

    /// Gives the engine a number that it has compared with one in the data.
    void PassComparison(std::string& bytes)
    {
        const EngineTrace::Comparison& comparison = EngineTrace::GetComparison(m_Random());
        const std::string has(reinterpret_cast<const char*>(&comparison.has), comparison.width);
        // Looks from a random place on, so that a value that occurs several times isn't replaced
        // at its first place each time.
        const size_t place = bytes.find(has, PickPlace(bytes.size()));
        // Writes the wanted number or a neighbour: if the engine compared 3 with 7, a 3 becomes 6,
        // 7 or 8. A width of 0 has to be left out, because an empty string is found everywhere.
        if (comparison.width > 0 && place != std::string::npos)
            WriteNumber(bytes, place, comparison.wants + Pick(3) - 1, comparison.width);
    }

    std::mt19937 m_Random;
};

/// Keeps the data that are being read in a file, in case that they are the last.
class CaseFile
{
public:
    CaseFile() : m_Path(TEST_BUILD_FOLDER "/Damaged/" + GetTestName())
    {
        std::filesystem::create_directories(TEST_BUILD_FOLDER "/Damaged");
        // Without O_TRUNC, since the content may be the case that ended the last process, and
        // Read() wants it.
        m_File = open(m_Path.c_str(), O_CREAT | O_RDWR, 0666); // stays open: the disk needn't follow each case
    }
    ~CaseFile()
    {
        close(m_File);
        // Isn't reached when the process aborts, and so the file of a fatal case stays.
        std::filesystem::remove(m_Path);
    }
    CaseFile(const CaseFile&) = delete;

    std::string Read() const
    {
        std::string bytes(std::filesystem::file_size(m_Path), '\0');
        return pread(m_File, bytes.data(), bytes.size(), 0) < 0 ? "" : bytes;
    }
    void Write(const std::string& bytes) const
    {
        // Cuts the file after writing, or the tail of a longer case before would stay behind a
        // shorter one.
        if (pwrite(m_File, bytes.data(), bytes.size(), 0) < 0 || ftruncate(m_File, off_t(bytes.size())) != 0)
            ADD_FAILURE() << m_Path << " can't be written";
    }

private:
    static std::string GetTestName()
    {
        const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
        std::string name = test.test_suite_name() + std::string(".") + test.name();
        // Names of parameterized tests contain slashes, which would mean folders in the path.
        std::ranges::replace(name, '/', '.');
        return name;
    }

    std::string m_Path;
    int m_File;
};

/// Ends the process when a case takes too long.
void SetAlarm(int seconds)
{
    // Counts the processor time of the process and fires once, as the interval is zero. Zero
    // seconds disarm it.
    const itimerval time = {.it_interval = {}, .it_value = {.tv_sec = seconds, .tv_usec = 0}};
    setitimer(ITIMER_PROF, &time, nullptr);
}
} // namespace

void ReadDamaged(std::vector<std::string> examples, const std::function<void(std::span<const uint8_t>)>& read,
                 uint32_t usualCount)
{
    const CaseFile file;
    const auto readCase = [&](const std::string& bytes)
    {
        const std::vector<uint8_t> copy(bytes.begin(), bytes.end()); // without a byte to spare
        SetAlarm(kSeconds);
        read(copy);
        SetAlarm(0);
        // Aborting skips the destructor of CaseFile, so the data that failed the test are kept
        // like those that crash.
        if (testing::Test::HasFailure())
            abort();
        return EngineTrace::FindNewWays();
    };
    if (examples.empty())
        return;
    signal(SIGPROF, [](int) { abort(); });
    if (const std::string last = file.Read(); !last.empty())
        readCase(last);
    const char* const wanted = getenv("DAMAGES");
    // Reads the undamaged examples first, so that the ways they take count as seen and only damage
    // that leads elsewhere is kept.
    if (wanted)
        for (const std::string& example : examples)
            readCase(example);
    // The count is also the seed: 200 cases are not the first 100 and another 100. Text that is no
    // number gives 0 cases.
    const auto count = wanted ? uint32_t(strtoul(wanted, nullptr, 10)) : usualCount;
    Damager damager(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        std::string bytes = examples[damager.Pick(examples.size())];
        for (size_t left = 1 + damager.Pick(4); left > 0; --left)
            damager.Damage(bytes, examples[damager.Pick(examples.size())]);
        // Insertions add up as damaged cases become examples themselves, so the length needs a
        // limit.
        bytes.resize(std::min(bytes.size(), kLongest));
        // Has to come before the reading, which may not return.
        file.Write(bytes);
        if (readCase(bytes))
            examples.push_back(bytes);
        if (wanted && (i + 1) % 1000 == 0)
        {
            printf("%u cases, %zu examples\n", i + 1, examples.size());
            fflush(stdout);
        }
    }
}
