/*
 * Passes the calls on an open file to the accessor of the File's own copy of the entry. Without an
 * accessor they answer false or 0. Open and Close keep the two flags, and the other calls don't
 * look at them.
 */
#include "Runtime/Files/File.h"

File::~File()
{
    Close();
}

bool File::Open(const FileSystemEntry& entry, FileMode mode, uint32_t options)
{
    // Needs the old entry, so it must run before the next line replaces it.
    Close();
    m_Entry = entry;
    // Set before the attempt, so that Close reaches the accessor even after an open that failed.
    m_Opened = true;
    m_IsOpen = m_Entry.accessor && m_Entry.accessor->Open(m_Entry, mode, options);
    return m_IsOpen;
}

bool File::Open(core::string_ref path, FileMode mode, uint32_t options)
{
    return Open(FileSystemEntry(path), mode, options);
}

bool File::Close()
{
    if (!m_Opened)
        return true;
    // Cleared before the accessor is called: a second Close, or the destructor after it, finds
    // nothing to do and reports success.
    m_Opened = m_IsOpen = false;
    return m_Entry.accessor && m_Entry.accessor->Close(m_Entry);
}

bool File::Read(uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    // Gives the caller a valid count even when there is no accessor to set one.
    bytesRead = 0;
    return m_Entry.accessor && m_Entry.accessor->Read(m_Entry, size, buffer, bytesRead, flags);
}

bool File::ReadAt(uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    bytesRead = 0;
    return m_Entry.accessor && m_Entry.accessor->ReadAt(m_Entry, position, size, buffer, bytesRead, flags);
}

bool File::Write(uint64_t size, const void* data, uint64_t& bytesWritten)
{
    bytesWritten = 0;
    return m_Entry.accessor && m_Entry.accessor->Write(m_Entry, size, data, bytesWritten);
}

bool File::WriteAt(uint64_t position, uint64_t size, const void* data, uint64_t& bytesWritten)
{
    bytesWritten = 0;
    return m_Entry.accessor && m_Entry.accessor->WriteAt(m_Entry, position, size, data, bytesWritten);
}

bool File::Seek(int64_t offset, FileSeekOrigin origin)
{
    return m_Entry.accessor && m_Entry.accessor->Seek(m_Entry, offset, origin);
}

uint64_t File::GetPosition()
{
    return m_Entry.accessor ? m_Entry.accessor->GetPosition(m_Entry) : 0;
}

uint64_t File::GetSize()
{
    return m_Entry.accessor ? m_Entry.accessor->GetSize(m_Entry) : 0;
}

bool File::SetLength(uint64_t length)
{
    return m_Entry.accessor && m_Entry.accessor->SetLength(m_Entry, length);
}
