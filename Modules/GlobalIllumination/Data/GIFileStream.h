#pragma once

#include "Host/Enlighten/Geo.h"

class File;

/// Reads a GI file for the kit, which asks for it number by number: small reads come from a page of the file that is
/// kept, larger ones from the file itself.
///
///     File file;
///     if (OpenGIFile(file, folder, path, false))
///     {
///         GIFileStream stream(file);
///         visibility = ReadVisibilityData(stream);
///     }
///
/// What was written lies in the page until something else needs its place; Flush() writes it out.
class GIFileStream final : public Geo::IGeoStream
{
public:
    explicit GIFileStream(File& file) : m_File(file) {}
    ~GIFileStream() override { Flush(); }
    GIFileStream(const GIFileStream&) = delete;
    GIFileStream& operator=(const GIFileStream&) = delete;

    uint64_t Read(void* destination, uint64_t elementSize, uint64_t count) override;
    uint64_t Write(const void* source, uint64_t elementSize, uint64_t count) override;
    uint64_t Tell() const override { return m_Position; }
    bool Seek(uint64_t position) override;
    uint64_t GetLeft() override;
    /// Returns whether anything was read from the file itself.
    bool IsEof() const override { return m_IsEnd; }
    bool IsOk() const override { return m_IsOk; }

    bool Flush();

private:
    static constexpr uint64_t kPageSize = 4096;

    bool IsInPage(uint64_t size) const;
    bool ReadPage();
    bool ReadFromFile(void* destination, uint64_t size);
    bool WriteToFile(const void* source, uint64_t size);
    bool Fail();

    File& m_File;
    bool m_IsOk = true;
    bool m_IsEnd = false;
    bool m_IsWritten = false; // the page holds data that the file doesn't have yet
    uint64_t m_Position = 0;
    uint64_t m_PageStart = 0;
    uint64_t m_PageLength = 0; // how much of the page is valid
    std::byte m_Page[kPageSize];
};
