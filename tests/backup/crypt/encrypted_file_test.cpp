/*
 * Tests streams over files made of encrypted segments, each followed by a trailer that is read
 * from the end of the file. SegmentWriter lays out segments by hand in their old and new forms,
 * and the streams under test must read them, extend them and write the same layout. A flush or the
 * destruction of a stream completes a segment, and only then can its data be read. Small files
 * placed below the streams run out of space, throw, record requests or pretend to be volumes, so
 * that the tests can see what reaches the file and what is left after a failure.
 */
#include "backup/crypt/encrypted_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>
#include <span>

#include "backup/crypt/crypt_with_password.h"
#include "backup/crypt/genkey.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "core/file/pread_file.h"
#include "io/files/combined_rio_file.h"
#include "io/files/file_delegate.h"
#include "io/files/file_stub.h"
#include "support/file_driver.h"
#include "support/short_reading_file.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

constexpr char16_t kPassword[] = u"pässword";
constexpr uint32_t kPlain = 0, kAes = 1;  // the algorithms; the first asks for a password only

constexpr uint32_t kEndOfFile = Messages::EndOfFile.code;
constexpr uint32_t kFileNotFound = Messages::FileNotFound.code;
constexpr uint32_t kNotSupported = Messages::NotSupported.code;

// With the same seed a shorter result is the beginning of a longer one. Where two parts must be
// told apart, the tests pass different seeds.
std::string SomeBytes(size_t size, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

void WriteAll(o_file& file, const std::string& bytes) { Write(file, bytes.data(), bytes.size()); }

std::shared_ptr<MemoryFile> MakeFile(const std::string& bytes) {
    auto file = std::make_shared<MemoryFile>();
    WriteAll(*file, bytes);
    return file;
}

// Writes segments as the format has them, in each of its forms. Its key costs no work, so that
// files can be opened many thousand times.
class SegmentWriter {
public:
    // The older form has neither the logical offset nor the version in its trailer and ends with
    // another number. That makes 28 bytes instead of 40 when the information is stored.
    bool is_older = false;
    bool keeps_information = false;  // instead of storing it
    // Made once by the constructor and used for all segments of this writer, so a reader that gets
    // it from here can open each of them.
    Crypto::KeyInformation information;

    SegmentWriter() {
        Crypto::EncryptionParameters parameters;
        // Keeps the derivation of the key from the password short.
        parameters.pbkdf2Exponent = 1;
        parameters.protectors.push_back({{}, Crypto::SecretText(kPassword)});
        EXPECT_FALSE(Crypto::GenerateKey(parameters, key_, information));
    }

    void Append(const std::shared_ptr<MemoryFile>& file, const std::string& data,
                uint64_t logical_offset) {
        uint32_t head, alignment;
        // Seeking to the end does two things: it puts the segment behind the existing ones, and it
        // gives the offset from which the size of the head is computed. No algorithm is passed, so
        // the key from the constructor is used.
        const auto encrypting = WrapForEncrypting(file, kPassword, nullptr, file->SeekEnd(0),
                                                  information, head, alignment, key_);
        FlenIoctlRequest end;
        WriteAll(*encrypting, data);
        // Ends the encryption and tells how many filler bytes were added after the data. It has to
        // come after the last write and before the trailer, which records that number.
        encrypting->IOCTL(end);
        ASSERT_TRUE(encrypting->IsOk());

        if (!keeps_information) {
            // The information stands right before the trailer, and its size is the trailer's first
            // field, so a reader that comes from the end can find where it begins.
            Write(*file, information.data(), information.size());
            Put<uint32_t>(*file, information.size());
        }
        // The order and the widths of these fields are the format. The size counts the plain data,
        // without head and filler.
        Put<uint32_t>(*file, end.filler_size);
        Put<uint32_t>(*file, head);
        Put<uint64_t>(*file, data.size());
        if (!is_older) Put<uint64_t>(*file, logical_offset);
        Put<uint32_t>(*file, keeps_information ? 1 : 2);
        if (!is_older) Put<uint32_t>(*file, 1);
        Put<uint32_t>(*file, is_older ? 0xF742EBC5 : 0xF742EBC6);
    }

private:
    // Callers name the type, because it decides how many bytes are written. A deduced type would
    // turn the size of the information, a size_t, into eight bytes instead of four.
    template <class Number>
    static void Put(o_file& file, Number number) {
        Write(file, &number, sizeof number);
    }

    Crypto::KeyBlob key_;
};

TEST(CryptStream, ReadsEveryFormOfSegments) {
    const std::string bytes = SomeBytes(5000);
    for (const bool is_older : {false, true})
        for (const bool keeps_information : {false, true}) {
            SegmentWriter writer;
            writer.is_older = is_older;
            writer.keeps_information = keeps_information;
            const auto file = std::make_shared<MemoryFile>();
            size_t start = 0;
            // Gives segments of 1, 0, 16, 983, 16 and 3984 bytes, so there is an empty one, and
            // the borders fall both on and between cipher blocks.
            for (const size_t end : {1, 1, 17, 1000, 1016, 5000}) {
                writer.Append(file, bytes.substr(start, end - start), start);
                start = end;
            }
            uint32_t version;
            // Passed only if the file doesn't contain it.
            const auto* const information = keeps_information ? &writer.information : nullptr;
            const auto stream = CreateDecryptingRIFile(std::make_shared<ShortReadingFile>(file),
                                                       kPassword, information, -1, &version);
            EXPECT_EQ(version, is_older ? 0 : 1);
            RIFileDelegate reader(stream);  // nothing but a reader
            DriveBesidePlainFile(reader, bytes);
            if (keeps_information) {
                // With the information neither stored nor passed, the file can't be opened.
                EXPECT_EQ(ThrownError([&] { CreateDecryptingRIFile(file, kPassword); }).GetCode(),
                          kInvalidStreamData);
            }
        }
}

TEST(CryptStream, WritesTheNewestForm) {
    const auto file = std::make_shared<MemoryFile>();
    const auto stream = CreateEncryptingOFile(file, kPassword, kPlain);
    // Each flush completes a segment, so there are two, and the trailer read below belongs to the
    // second.
    for (const size_t size : {1000, 10}) {
        WriteAll(*stream, SomeBytes(size));
        stream->Flush();
    }
    EXPECT_TRUE(stream->IsOk());

    // The two numbers of 64 bits take two places each, lower half first: 10 bytes of data at the
    // logical offset 1000. The 21 is the size of the information, and without encryption there is
    // neither filler nor head.
    const uint32_t expected[] = {21, 0, 0, 10, 0, 1000, 0, 2, 1, 0xF742EBC6};
    uint32_t trailer[std::size(expected)];
    // The size is made signed before the minus. As an unsigned number it would wrap around instead
    // of going 40 bytes back.
    file->SeekEnd(-int64_t{sizeof trailer});
    Read(*file, trailer, sizeof trailer);
    EXPECT_TRUE(std::ranges::equal(trailer, expected));
    EXPECT_EQ(ContentsOf(*CreateDecryptingRIFile(file, kPassword)),
              SomeBytes(1000) + SomeBytes(10));
}

// Makes random calls, beside a text that each flush extends by what was written since the last.
// With AES every new key takes a while.
void DriveBesideText(uint32_t algorithm, int flushes) {
    const auto file = std::make_shared<MemoryFile>();
    auto stream = CreateCryptingRIOFile(file, kPassword, algorithm);
    // The first is what the stream must show to a reader, the second what has been written since
    // the last flush and isn't visible yet.
    std::string text, written;
    std::mt19937 random(1);
    const auto up_to = [&](size_t most) { return random() % (most + 1); };

    // Runs until the wanted number of flushes has happened, and stops at the first failure, so
    // that the trace names the step that caused it.
    for (int step = 0; flushes > 0 && !testing::Test::HasFailure(); ++step) {
        // Of the values 0 to 20 the first nine write, the next nine read, 18 flushes, 19 flushes
        // and truncates, and 20 closes the stream and opens the file again. A read is skipped
        // while the text is empty.
        const size_t operation = up_to(20);
        SCOPED_TRACE("step " + std::to_string(step) + ": operation " + std::to_string(operation));
        if (operation < 9) {
            // The nested calls give 1 to 101 bytes and favour short writes.
            const std::string bytes = SomeBytes(1 + up_to(up_to(100)), step);
            WriteAll(*stream, bytes);
            written += bytes;
        } else if (operation < 18 && !text.empty()) {
            // May be the very end, where the read has to give nothing.
            const size_t position = up_to(text.size());
            std::string bytes(up_to(300), '\0');
            size_t count;
            stream->Seek(position);
            stream->Read(bytes.data(), bytes.size(), count);
            // The right side is clipped only by the end of the text, so a read that stops early
            // fails here.
            EXPECT_EQ(bytes.substr(0, count), text.substr(position, bytes.size()));
        } else if (operation >= 18) {
            if (operation == 20) {
                // The old stream must be gone before the new one is made, since its destructor
                // completes the segment. A plain assignment would open the file first and miss the
                // data.
                stream.reset();
                stream = CreateCryptingRIOFile(file, kPassword, algorithm);
            } else {
                stream->Flush();
            }
            text += std::exchange(written, "");
            --flushes;
            if (operation == 19) {
                // Takes away up to 150 bytes, which may reach back over several segments. It comes
                // after the flush because truncating is refused while a segment is open.
                text.resize(text.size() - up_to(std::min<size_t>(text.size(), 150)));
                stream->Truncate(text.size());
            }
        }
        EXPECT_TRUE(stream->IsOk());
        // Bytes that are written but not flushed don't count in the size.
        EXPECT_EQ(stream->GetSize(), text.size());
    }
    // The loop ends with a flush, so nothing is pending, and a second reader sees the whole text
    // while the stream is still open.
    EXPECT_EQ(ContentsOf(*CreateDecryptingRIFile(file, kPassword)), text);
}

TEST(CryptStream, ReadsWhatIsBeingExtended) {
    DriveBesideText(kPlain, 40);
    DriveBesideText(kAes, 5);

    // An archive on tape goes on to show the end that it had when it was opened.
    const auto file = std::make_shared<MemoryFile>();
    const auto stream = CreateCryptingRIOFile(CreateCombinedRioFile(CreateRioFileStub(true), file),
                                              kPassword, kAes);
    // The second segment must be placed behind the first, although the file still shows its old
    // end.
    for (const char* const text : {"one", "two"}) {
        WriteAll(*stream, text);
        stream->Flush();
    }
    EXPECT_EQ(ContentsOf(*CreateDecryptingRIFile(file, kPassword)), "onetwo");
}

TEST(CryptStream, KeepsWhatWasThereWhenTheDiskIsFull) {
    // Takes so many bytes and then no more.
    class FullFile final : public RioFileDelegate {
    public:
        FullFile(std::shared_ptr<rio_file> file, size_t space)
            : RioFileDelegate(std::move(file)), left(space) {}
        void Write(const void* buffer, size_t size, size_t& count) override {
            // Passes on as much as fits and reports the smaller count, without an error of its
            // own. The stream has to turn that into the error of a full disk.
            RioFileDelegate::Write(buffer, std::min(size, left), count);
            left -= count;
        }
        size_t left;
    };

    const std::string bytes = SomeBytes(100);
    const auto file = std::make_shared<MemoryFile>();
    SegmentWriter().Append(file, bytes, 0);
    const std::string before = ContentsOf(*file);
    size_t space = 0;
    while (true) {
        // The space grows by one byte in each round, so the disk becomes full at each possible
        // place of the new segment, from its first byte to the last of its trailer.
        const auto full = std::make_shared<FullFile>(file, space++);
        const auto stream = CreateCryptingRIOFile(full, kPassword, kPlain);
        WriteAll(*stream, bytes);
        stream->Flush();
        if (stream->IsOk()) break;
        EXPECT_TRUE(stream->TakeError().FindByCode(Messages::DiskFull.code));

        // What was lost must not be followed by anything.
        full->left = 1000;
        WriteAll(*stream, "more");
        EXPECT_TRUE(stream->TakeError().FindByCode(Messages::DiskFull.code));
        stream->Flush();
        EXPECT_TRUE(stream->TakeError().FindByCode(Messages::DiskFull.code));
        EXPECT_EQ(ContentsOf(*stream), bytes);
        // The part of the segment that was written has to be removed again, or the old trailer
        // would no longer be at the end of the file.
        ASSERT_EQ(ContentsOf(*file), before) << space;
    }
    // The segment needs more than its data, for the information and the trailer.
    EXPECT_GT(space, bytes.size());
    EXPECT_EQ(ContentsOf(*CreateDecryptingRIFile(file, kPassword)), bytes + bytes);

    // The last segment needs a new trailer, for which there is no space.
    const auto stream =
        CreateCryptingRIOFile(std::make_shared<FullFile>(file, 0), kPassword, kPlain);
    // Position 150 is in the middle of the second segment. That segment loses its old trailer and
    // can't get a new one, so only the first is left: 100 bytes, with the file as it was before
    // the second was added.
    stream->Truncate(150);
    EXPECT_EQ(stream->TakeError().GetCode(), Messages::DiskFull.code);
    EXPECT_EQ(ContentsOf(*stream), bytes);
    EXPECT_EQ(ContentsOf(*file), before);
}

TEST(CryptStream, CompletesNoSegmentWithAHole) {
    class Target final : public RioFileDelegate {
    public:
        using RioFileDelegate::RioFileDelegate;
        void Write(const void* buffer, size_t size, size_t& count) override {
            if (has_no_memory) throw std::bad_alloc();
            RioFileDelegate::Write(buffer, size, count);
        }
        bool has_no_memory = false;
    };
    const std::string bytes = SomeBytes(100'000);
    for (const uint32_t algorithm : {kPlain, kAes}) {
        const auto file = std::make_shared<MemoryFile>();
        const auto target = std::make_shared<Target>(file);
        auto stream = CreateCryptingRIOFile(target, kPassword, algorithm);
        // This first segment is completed by the flush and must survive. The next write opens a
        // second one, in which the hole will be.
        WriteAll(*stream, bytes);
        stream->Flush();
        WriteAll(*stream, bytes);
        // The first round makes the target throw, which the stream must turn into an error. In the
        // second the target works again, but the segment already lacks data, so writing must still
        // fail.
        for (const bool has_no_memory : {true, false}) {
            target->has_no_memory = has_no_memory;
            WriteAll(*stream, bytes);
            EXPECT_TRUE(stream->TakeError());
        }
        // The destructor must not add a trailer to the broken segment. The reader below then finds
        // the first segment alone.
        stream.reset();
        EXPECT_TRUE(ContentsOf(*CreateDecryptingRIFile(file, kPassword)) == bytes);
    }
}

// The codes that a damaged file may give, when it is opened or read.
bool IsDamage(const Error& error) {
    // Compares the outermost code only. Without an error the code is 0 and the answer false, so a
    // caller that allows success has to test for it separately.
    for (const uint32_t code :
         {kDecryptingFileFailed, kCannotStartStream, kInvalidStreamData, kNewerStreamVersion})
        if (error.GetCode() == code) return true;
    return false;
}

TEST(CryptStream, SaysThatAFileIsDamaged) {
    const std::string parts[] = {SomeBytes(100, 1), SomeBytes(40, 2)};
    const auto file = std::make_shared<MemoryFile>();
    SegmentWriter writer;
    writer.Append(file, parts[0], 0);
    const size_t boundary = file->GetSize();
    writer.Append(file, parts[1], 100);
    const std::string whole = ContentsOf(*file);

    for (size_t size = 0; size < whole.size(); ++size) {
        // A file may end with nothing in it or after a complete segment. At any other length the
        // end is no trailer, and opening must fail.
        if (size == 0 || size == boundary) {
            // The last argument makes the stream treat the longer file as if it ended there.
            const auto stream = CreateDecryptingRIFile(file, kPassword, nullptr, size);
            EXPECT_EQ(ContentsOf(*stream), size == 0 ? "" : parts[0]);
        } else {
            const auto cut = MakeFile(whole.substr(0, size));
            EXPECT_TRUE(IsDamage(ThrownError([&] { CreateDecryptingRIFile(cut, kPassword); })))
                << size;
        }
    }

    for (size_t i = 0; i < whole.size(); ++i) {
        std::string bytes = whole;
        bytes[i] ^= 1 << i % 8;
        const Error error = ThrownError([&] {
            const auto stream = CreateDecryptingRIFile(MakeFile(bytes), kPassword);
            // Checked before the string is made, so a damaged size can't lead to a huge
            // allocation. The assertion leaves only the lambda.
            ASSERT_LE(stream->GetSize(), whole.size());
            std::string data(stream->GetSize(), '\0');
            Read(*stream, data.data(), data.size());
            // Thrown so that errors from reading are collected in the same way as those from
            // opening.
            if (stream->HasError()) throw stream->TakeError();
        });
        // Not every flip is noticed. No error is therefore accepted, but an error must be one of
        // those that mean damage.
        EXPECT_TRUE(!error || IsDamage(error)) << i << ": " << std::hex << error.GetCode();
    }
}

TEST(CryptStream, SaysThatAFileBecameShorter) {
    const std::string bytes = SomeBytes(200);
    const auto file = std::make_shared<MemoryFile>();
    SegmentWriter writer;
    writer.Append(file, bytes.substr(0, 100), 0);
    const size_t boundary = file->GetSize();
    writer.Append(file, bytes.substr(100), 100);
    const std::string whole = ContentsOf(*file);

    for (const size_t size :
         {size_t{0}, size_t{5}, size_t{16}, size_t{70}, boundary, boundary + 70}) {
        const auto cut = MakeFile(whole);
        const auto stream = CreateDecryptingRIFile(cut, kPassword);
        // Cut only after opening, which has already read the trailers, so the loss shows up first
        // when data is read.
        cut->Truncate(size);
        std::string data(300, '\0');
        size_t count;
        stream->Read(data.data(), data.size(), count);
        EXPECT_EQ(data.substr(0, count), bytes.substr(0, count));
        // The 100 bytes of the first segment must arrive exactly when that segment is still whole.
        // The cuts before the boundary fall at its start, in its middle and just behind its head.
        EXPECT_EQ(count >= 100, size >= boundary) << size;
        const Error error = stream->TakeError();
        EXPECT_EQ(error.GetCode(), kInvalidStreamData) << size;
        // The end of the file is only the reason. The outer code tells the caller that the file is
        // damaged, not that the data ended normally.
        EXPECT_EQ(error.GetReason().GetCode(), kEndOfFile) << size;
    }
}

TEST(CryptStream, RefusesWhatItCannotDo) {
    const auto file = std::make_shared<MemoryFile>();
    SegmentWriter().Append(file, "abc", 0);
    const auto reader = CreateDecryptingRIFile(file, kPassword);
    const auto both = CreateCryptingRIOFile(file, kPassword, kPlain);
    const auto empty = CreateCryptingRIOFile(std::make_shared<MemoryFile>(), kPassword, kPlain);
    // A reader can be made with a wrong password and fails at its first read, whereas the stream
    // that also writes refuses at once.
    const auto stranger = CreateDecryptingRIFile(file, u"other");
    EXPECT_EQ(ThrownError([&] { CreateCryptingRIOFile(file, u"other", kPlain); }).GetCode(),
              kDecryptingFileFailed);
    const auto open = CreateEncryptingOFile(std::make_shared<MemoryFile>(), u"", kAes);
    char byte;
    size_t count;
    WpadIoctlRequest padding;
    FlenIoctlRequest end;
    PredIoctlRequest positional;

    // The cases run in order and share their streams. Taking the error after each one clears it
    // for the next, and the case that leaves a segment open in a stream is the last to use that
    // stream. A reason of 0 means that the error has none.
    struct {
        file_object& file;
        std::function<void()> call;
        uint32_t code, reason;
    } cases[] = {
        {*reader, [&] { reader->Seek(-1); }, kCannotSeekStream, 0},
        {*reader, [&] { reader->Seek(4), reader->Read(&byte, 1, count); }, kCannotSeekStream,
         kEndOfFile},
        {*reader, [&] { reader->IOCTL(positional); }, kNotSupported, 0},
        {*stranger, [&] { stranger->Read(&byte, 1, count); }, kDecryptingFileFailed,
         kCannotStartStream},
        {*both, [&] { both->Truncate(4); }, kCannotSeekStream, kEndOfFile},
        {*both, [&] { both->IOCTL(padding); }, kNotSupported, 0},
        {*both, [&] { both->IOCTL(end); }, kNotSupported, 0},
        {*both, [&] { WriteAll(*both, "d"), both->Truncate(0); }, kSegmentIsOpen, 0},
        {*open, [&] { WriteAll(*open, "d"); }, kCannotWriteSegment, kCannotStartStream},
        {*empty, [&] { WriteAll(*empty, "d"), empty->Read(&byte, 1, count); }, kCannotSeekStream,
         kEndOfFile},
    };
    for (const auto& c : cases) {
        c.call();
        const Error error = c.file.TakeError();
        EXPECT_EQ(error.GetCode(), c.code) << &c - cases;
        EXPECT_EQ(error.GetReason().GetCode(), c.reason) << &c - cases;
    }
}

// A request of any kind, with room for its fields.
struct AnyRequest : IoctlRequest {
    using IoctlRequest::IoctlRequest;
    uint64_t fields[4] = {};
};

// Takes every request.
class WillingFile final : public RioFileDelegate {
public:
    using RioFileDelegate::RioFileDelegate;
    // Sets no error, so a request that the stream lets through looks successful and leaves its tag
    // here.
    void IOCTL(IoctlRequest& request) override { requests.insert(request.tag); }
    std::set<uint64_t> requests;
};

TEST(CryptStream, KeepsPositionsOfTheDataFromTheFile) {
    const auto file = std::make_shared<MemoryFile>();
    const auto below = std::make_shared<WillingFile>(file);
    const auto expect_refused = [&](rio_file& stream, std::span<const char[5]> names) {
        // Opening and writing may have sent requests of their own, which must not count.
        below->requests.clear();
        for (const auto& name : names) {
            AnyRequest request(name);
            stream.IOCTL(request);
            // It isn't enough that the stream reports an error. The request must not have reached
            // the file either, since its positions are those of the data and would mean other
            // places there.
            EXPECT_EQ(stream.TakeError().GetCode(), kNotSupported) << name;
            EXPECT_FALSE(below->requests.contains(request.tag)) << name;
        }
    };
    const auto new_stream = CreateCryptingRIOFile(below, kPassword, kPlain);
    WriteAll(*new_stream, "abc");
    // Refused while no segment is complete, because there is no data yet to which the answers
    // could refer.
    constexpr char kAnsweredWithData[][5] = {"GVBN", "GVIN", "PRLD"};
    expect_refused(*new_stream, kAnsweredWithData);
    new_stream->Flush();

    const auto stream = CreateCryptingRIOFile(below, kPassword, kPlain);
    // The same requests must be refused with no segment open and with one begun.
    for (const bool is_writing : {false, true}) {
        if (is_writing) WriteAll(*stream, "d");
        constexpr char kNames[][5] = {"SDAT", "SHLS", "ALCI", "ADVS", "GSEC", "PRED"};
        expect_refused(*stream, kNames);
    }
}

TEST(CryptStream, BeginsASegmentOnlyForWhatGoesIntoIt) {
    // Tells from the size of the file whether the call began a segment: the flush completes an
    // open one with a trailer and writes nothing otherwise. The error is taken first, because some
    // requests are refused and that must not spoil the check after the flush.
    const auto is_begun_by = [](const std::function<void(rio_file&)>& call) {
        const auto file = std::make_shared<MemoryFile>();
        const auto stream =
            CreateCryptingRIOFile(std::make_shared<WillingFile>(file), kPassword, kPlain);
        call(*stream);
        stream->TakeError();
        stream->Flush();
        EXPECT_TRUE(stream->IsOk());
        return file->GetSize() != 0;
    };
    EXPECT_FALSE(is_begun_by([](rio_file& stream) { WriteAll(stream, ""); }));

    constexpr struct {
        char name[5];
        bool begins;
    } kRequests[] = {{"GEBS", false}, {"GVIN", false}, {"PRLD", false}, {"UIOC", false},
                     {"PTNF", true},  {"HDCH", true},  {"SPLT", true}};
    for (const auto& [name, begins] : kRequests) {
        AnyRequest request(name);
        EXPECT_EQ(is_begun_by([&](rio_file& stream) { stream.IOCTL(request); }), begins) << name;
    }
}

// Answers as an archive does that is cut into volumes, some of which may be missing.
class VolumeFile final : public RIFileDelegate {
public:
    // The ends are offsets in the file just behind each volume. They must be in ascending order
    // for the search.
    VolumeFile(std::shared_ptr<ri_file> file, std::vector<uint64_t> ends,
               std::set<uint32_t> missing)
        : RIFileDelegate(std::move(file)), ends_(std::move(ends)), missing_(std::move(missing)) {}

    void IOCTL(IoctlRequest& request) override {
        if (request.tag == IoctlRequest("GVIN").tag) {
            auto& volume = static_cast<GvinIoctlRequest&>(request);
            // An offset takes precedence over a number. Without one the number is used as it came,
            // and one past the last volume reports the end of the file.
            if (volume.query_offset != volume.kNoOffset)
                volume.volume_number = Find(volume.query_offset);
            if (volume.volume_number >= ends_.size()) return SetError(Error(Messages::EndOfFile));
            volume.volume_start = volume.volume_number == 0 ? 0 : ends_[volume.volume_number - 1];
            volume.volume_size = ends_[volume.volume_number] - volume.volume_start;
        } else if (request.tag == IoctlRequest("PRLD").tag) {
            // Remembered even if the volume turns out to be missing, so a test can see what the
            // stream asked for.
            region = static_cast<PrldIoctlRequest&>(request);
            if (missing_.contains(Find(region.region_offset)))
                SetError(Error(Messages::FileNotFound));
        } else {
            SetNotSupported();
        }
    }

    PrldIoctlRequest region;  // the last

private:
    uint32_t Find(uint64_t offset) const {
        // Counts the ends that are not above the offset. With ends at 500 and 900, 499 belongs to
        // volume 0 and 500 to volume 1, and an offset behind the last end gives the number of
        // volumes.
        return std::upper_bound(ends_.begin(), ends_.end(), offset) - ends_.begin();
    }

    const std::vector<uint64_t> ends_;
    const std::set<uint32_t> missing_;
};

TEST(CryptStream, ReadsAroundMissingVolumes) {
    const std::string bytes = SomeBytes(500);
    const auto file = std::make_shared<MemoryFile>(), older = std::make_shared<MemoryFile>();
    std::vector<uint64_t> ends, older_ends;
    SegmentWriter writer, older_writer;
    older_writer.is_older = true;
    for (size_t start = 0; start < bytes.size(); start += 100) {
        // Each segment fills exactly one volume, so a missing volume takes 100 bytes of data with
        // it.
        writer.Append(file, bytes.substr(start, 100), start);
        ends.push_back(file->GetSize());
        older_writer.Append(older, bytes.substr(start, 100), start);
        older_ends.push_back(older->GetSize());
    }

    for (const std::set<uint32_t>& missing : {std::set<uint32_t>{}, {0}, {0, 1}, {1, 2}, {1, 3}}) {
        const auto stream =
            CreateDecryptingRIFile(std::make_shared<VolumeFile>(file, ends, missing), kPassword);
        ASSERT_EQ(stream->GetSize(), bytes.size());
        for (uint32_t volume = 0; volume < 5; ++volume) {
            std::string data(99, '\0');
            // Reads from the second byte to the last of one volume, so the neighbours can't
            // influence the result.
            stream->Seek(100 * volume + 1);
            Read(*stream, data.data(), data.size());
            const Error error = stream->TakeError();
            if (missing.contains(volume)) {
                EXPECT_EQ(error.GetCode(), kCannotSeekStream);
                EXPECT_EQ(error.GetReason().GetCode(), kFileNotFound);
            } else {
                EXPECT_EQ(data, bytes.substr(100 * volume + 1, 99));
            }
        }
    }

    const auto stream =
        CreateDecryptingRIFile(std::make_shared<VolumeFile>(file, ends, std::set{1u}), kPassword);
    std::string data(500, '\0');
    size_t count;
    stream->Read(data.data(), data.size(), count);
    // A read that starts before the gap gives what is there and then says that a volume is
    // missing. One that starts inside the gap fails as a seek, as seen above.
    EXPECT_EQ(count, 100u);
    EXPECT_EQ(stream->TakeError().GetCode(), kVolumeIsMissing);

    const auto open = [](auto file, auto ends, uint32_t missing) {
        return ThrownError([&] {
            CreateDecryptingRIFile(std::make_shared<VolumeFile>(file, ends, std::set{missing}),
                                   kPassword);
        });
    };
    for (const Error& error :
         {open(file, ends, 4), open(older, older_ends, 0), open(older, older_ends, 2)}) {
        EXPECT_EQ(error.GetCode(), kCannotStartStream);
        EXPECT_EQ(error.GetReason().GetCode(), kFileNotFound);
    }
}

TEST(CryptStream, DescribesVolumesAsTheyHoldTheData) {
    const auto file = std::make_shared<MemoryFile>();
    SegmentWriter writer;
    writer.Append(file, SomeBytes(900), 0);  // behind a head of 16 bytes
    const uint64_t second = file->GetSize();
    writer.Append(file, SomeBytes(900), 900);
    // A head is 16 bytes plus what is missing to the next multiple of 16. The unsigned minus
    // wraps, which does no harm as 16 divides 2^64: an offset that ends 5 above a multiple gives
    // 11 and a head of 27.
    const uint64_t head = 16 + -second % 16;
    // The first volume ends at 500, after 16 bytes of head and 484 of data. The second holds the
    // other 416 bytes of the first segment and 300 of the next, and the third the remaining 600.
    const auto volumes = std::make_shared<VolumeFile>(
        file, std::vector<uint64_t>{500, second + head + 300, file->GetSize()},
        std::set<uint32_t>{});
    const auto stream = CreateDecryptingRIFile(volumes, kPassword);

    constexpr uint64_t kNoOffset = GvinIoctlRequest::kNoOffset;
    constexpr uint32_t kNoNumber = GvinIoctlRequest::kNoNumber;
    // Starts and sizes are in terms of the data. A volume with parts of two segments is described
    // by one part at a time: offset 484 gives 416 bytes and offset 900 gives 300, both in volume
    // 1. Asked by number alone, it answers with the first part.
    struct {
        uint64_t offset;
        uint32_t number;
        uint32_t found;
        uint64_t start, size;
    } cases[] = {
        {0, kNoNumber, 0, 0, 484},           {483, kNoNumber, 0, 0, 484},
        {484, kNoNumber, 1, 484, 416},       {900, kNoNumber, 1, 900, 300},
        {1200, kNoNumber, 2, 1200, 600},     {1200, 0, 2, 1200, 600},
        {kNoOffset, 1, 1, 484, 416},         {kNoOffset, 2, 2, 1200, 600},
        {kNoOffset, kNoNumber, 1, 900, 300},  // at the position
    };
    // Neither an offset nor a number is given in the last case, so this position decides. The
    // request for the current volume below uses it too.
    stream->Seek(1000);
    for (const auto& c : cases) {
        GvinIoctlRequest volume;
        volume.query_offset = c.offset;
        volume.volume_number = c.number;
        stream->IOCTL(volume);
        EXPECT_TRUE(stream->IsOk());
        EXPECT_EQ(volume.volume_number, c.found) << &c - cases;
        EXPECT_EQ(volume.volume_start, c.start) << &c - cases;
        EXPECT_EQ(volume.volume_size, c.size) << &c - cases;
    }
    GvbnIoctlRequest bounds;
    stream->IOCTL(bounds);
    EXPECT_EQ(bounds.volume_start, 900u);
    EXPECT_EQ(bounds.volume_size, 300u);

    GvinIoctlRequest none;
    // Both segments together hold 1800 bytes, so this is beyond the data.
    none.query_offset = 1801;
    stream->IOCTL(none);
    EXPECT_EQ(stream->TakeError().GetCode(), kEndOfFile);

    // Read-ahead reaches the volumes at the blocks that hold the region.
    PrldIoctlRequest region;
    // This is 16 bytes, one block, into the data of the second segment. The request to the volumes
    // begins a block earlier, since CBC needs the block before to decrypt one.
    region.region_offset = 916;
    region.region_size = 64 + head;
    stream->IOCTL(region);
    EXPECT_EQ(volumes->region.region_offset, second + head);
    EXPECT_EQ(volumes->region.region_size, 80u);
    // The caller's request must keep its own offset, so the stream may not pass on the translated
    // one in the same object.
    EXPECT_EQ(region.region_offset, 916u);
}

}  // namespace
}  // namespace VizOdiziv
