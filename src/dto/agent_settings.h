/*
 * Describes settings as plain records with defaults, which name their fields to a visitor. A
 * reader or writer calls VisitFields with a record and a callable, which gets the name and the
 * member of one field at a time; a member that is itself a record is passed whole, and the
 * callable has to descend into it. As the record comes in as `auto&`, the same function serves
 * constant records to be written and others to be filled. Small records are the parts of larger
 * ones, up to RestoreConfiguration. Values are not checked here.
 */
#pragma once

#include <limits>
#include <span>

#include "dto/credentials.h"
#include "dto/time_period.h"

// The agent's settings, as records. The numbers that choose among something have their meaning in
// the agent; here they are only carried.
namespace ConfigurationManagement {

// Shared by the records of this namespace, so raising it for a change in one raises it for the
// unchanged ones too. The records in the namespaces further down have a version of their own, 0.
constexpr uint32_t kVersion = 46;  // of all types of this vocabulary

// ---- Notification, traces and errors --------------------------------------------------------

struct TraceConfiguration {
    // The full name is a string, so renaming the struct or its namespace does not change it.
    static constexpr Serialization::RecordType kType{"ConfigurationManagement::TraceConfiguration",
                                                     kVersion};

    bool TraceState = false;
    uint32_t TraceLevel = 3;
    bool IsGlobalConfigurationUsed = true;

    // The calls come in the order of the members, which matters to a visitor that depends on
    // order. The compiler does not notice a member without a line here: it would not be written,
    // and would keep its default when a record is filled.
    static void VisitFields(auto& record, auto&& field) {
        field("TraceState", record.TraceState);
        field("TraceLevel", record.TraceLevel);
        field("IsGlobalConfigurationUsed", record.IsGlobalConfigurationUsed);
    }
};

// Adds a destination to a trace; whether and how much is traced stays in the nested record.
struct SnmpTraceConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::SnmpTraceConfiguration", kVersion};

    TraceConfiguration CommonTrace;
    Common::String Address;
    Common::String Community;

    static void VisitFields(auto& record, auto&& field) {
        field("CommonTrace", record.CommonTrace);
        field("Address", record.Address);
        field("Community", record.Community);
    }
};

// WindowsEventLog and Snmp.CommonTrace are separate records of the same type, so changing the
// level of one leaves the other at 3.
struct EventTraceConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::EventTraceConfiguration", kVersion};

    TraceConfiguration WindowsEventLog;
    SnmpTraceConfiguration Snmp;

    static void VisitFields(auto& record, auto&& field) {
        field("WindowsEventLog", record.WindowsEventLog);
        field("Snmp", record.Snmp);
    }
};

// The part that the ways of notifying share: used as it is for Winpopup, and nested in the
// settings for e-mail.
struct CommonNotifyConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::CommonNotifyConfiguration", kVersion};

    bool Notify = false;
    uint32_t Commands = 0;
    Common::String Target;
    bool CumulativeReport = false;
    // Has its value even while CumulativeReport is off, so the number alone does not say that such
    // a report is wanted.
    uint32_t CumulativeReportTimeout = 720;

    static void VisitFields(auto& record, auto&& field) {
        field("Notify", record.Notify);
        field("Commands", record.Commands);
        field("Target", record.Target);
        field("CumulativeReport", record.CumulativeReport);
        field("CumulativeReportTimeout", record.CumulativeReportTimeout);
    }
};

struct ErrorConfiguration {
    static constexpr Serialization::RecordType kType{"ConfigurationManagement::ErrorConfiguration",
                                                     kVersion};

    bool SilentMode = false;
    bool ReattemptOnError = true;
    Common::TimePeriod ReattemptTimeFrame{1, 30};
    // Goes with ReattemptOnError and the time frame above. Clearing the flag does not reset the
    // two, so look at the flag first.
    uint32_t ReattemptsCount = 30;

    static void VisitFields(auto& record, auto&& field) {
        field("SilentMode", record.SilentMode);
        field("ReattemptOnError", record.ReattemptOnError);
        field("ReattemptTimeFrame", record.ReattemptTimeFrame);
        field("ReattemptsCount", record.ReattemptsCount);
    }
};

// Describes two servers side by side, each with an address, a port, a logon and a flag of its own:
// LogOnToIncoming and UseSpecifiedOutgoing. Both flags start false and both addresses empty,
// though the ports already have values.
struct EmailNotifyConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::EmailNotifyConfiguration", kVersion};

    CommonNotifyConfiguration CommonNotify;
    Common::String From;
    bool LogOnToIncoming = false;
    Common::String IncomingServerAddress;
    // 110 is the well-known port of POP3, as 25 below is that of SMTP. The fields have 32 bits, so
    // whoever fills them has to keep to 65535, the highest port.
    uint32_t IncomingServerPort = 110;
    // Not the Connectivity::Logon further down, which is another type with the same short name.
    AccessManagement::Logon IncomingServerLogon;
    bool UseSpecifiedOutgoing = false;
    Common::String OutgoingServerAddress;
    uint32_t OutgoingServerPort = 25;
    AccessManagement::Logon OutgoingServerLogon;
    uint32_t Encryption = 0;
    Common::String Subject;
    // Separate from ErrorHandling in RestoreConfiguration, though of the same type: both start
    // with 30 attempts and can then be set apart.
    ErrorConfiguration RetryConfiguration;
    uint32_t EmailServiceProvider = 0;

    static void VisitFields(auto& record, auto&& field) {
        field("CommonNotify", record.CommonNotify);
        field("From", record.From);
        field("LogOnToIncoming", record.LogOnToIncoming);
        field("IncomingServerAddress", record.IncomingServerAddress);
        field("IncomingServerPort", record.IncomingServerPort);
        field("IncomingServerLogon", record.IncomingServerLogon);
        field("UseSpecifiedOutgoing", record.UseSpecifiedOutgoing);
        field("OutgoingServerAddress", record.OutgoingServerAddress);
        field("OutgoingServerPort", record.OutgoingServerPort);
        field("OutgoingServerLogon", record.OutgoingServerLogon);
        field("Encryption", record.Encryption);
        field("Subject", record.Subject);
        field("RetryConfiguration", record.RetryConfiguration);
        field("EmailServiceProvider", record.EmailServiceProvider);
    }
};

struct NotificationConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::NotificationConfiguration", kVersion};

    CommonNotifyConfiguration Winpopup;
    EmailNotifyConfiguration Email;

    static void VisitFields(auto& record, auto&& field) {
        field("Winpopup", record.Winpopup);
        field("Email", record.Email);
    }
};

// ---- How archives are written and reached ---------------------------------------------------

// What a user chooses: 0 stores the data, 1 to 3 compress it better and better. They stand for the
// levels 1, 2, 4 and 10 of backup/compression. In archives below version 2, 0 stands for none: the
// data lies there as it is.
struct CompressionLevelConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::CompressionLevelConfiguration", kVersion};

    // The default 1 thus stands for level 2 there. The type would hold numbers above 3 as well, so
    // keeping to the range is up to whoever sets it.
    uint32_t Level = 1;

    static void VisitFields(auto& record, auto&& field) { field("Level", record.Level); }
};

struct SpeedConfiguration {
    static constexpr Serialization::RecordType kType{"ConfigurationManagement::SpeedConfiguration",
                                                     kVersion};

    uint32_t Mode = 0;
    // Nothing here ties the 100 to a mode, so a change of Mode leaves it as it is.
    uint32_t Value = 100;

    static void VisitFields(auto& record, auto&& field) {
        field("Mode", record.Mode);
        field("Value", record.Value);
    }
};

struct ArchiveSplittingConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::ArchiveSplittingConfiguration", kVersion};

    // The largest number of the type, 2^63 - 1: no size is greater, so an archive is not split
    // until a smaller value is set. No extra flag or special 0 is needed for that.
    int64_t SplitSize = std::numeric_limits<int64_t>::max();

    static void VisitFields(auto& record, auto&& field) { field("SplitSize", record.SplitSize); }
};

struct FtpConnectionConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::FtpConnectionConfiguration", kVersion};

    uint32_t ConnectionMode = 0;
    // 21 is the well-known FTP port for commands; the data goes over other connections.
    uint32_t ServerCommandPort = 21;

    static void VisitFields(auto& record, auto&& field) {
        field("ConnectionMode", record.ConnectionMode);
        field("ServerCommandPort", record.ServerCommandPort);
    }
};

struct ProxyServerConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::ProxyServerConfiguration", kVersion};

    Common::String ServerName;
    uint32_t ServerPort = 8080;
    Common::Credentials Credentials;
    // Kept apart from the server, so that its name, port and credentials can stay filled in while
    // the proxy is off. A server name alone therefore does not mean that the proxy is to be used.
    bool Enabled = false;

    static void VisitFields(auto& record, auto&& field) {
        field("ServerName", record.ServerName);
        field("ServerPort", record.ServerPort);
        field("Credentials", record.Credentials);
        field("Enabled", record.Enabled);
    }
};

struct EjectingRules {
    static constexpr Serialization::RecordType kType{"ConfigurationManagement::EjectingRules",
                                                     kVersion};

    bool EjectMediaIfSuccessfull = false;
    bool EjectFullMedia = false;

    static void VisitFields(auto& record, auto&& field) {
        // The string reaches the visitor exactly as spelled, so another spelling would be another
        // field to it.
        field("EjectMediaIfSuccessfull", record.EjectMediaIfSuccessfull);
        field("EjectFullMedia", record.EjectFullMedia);
    }
};

struct MultistreamingOptions {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::MultistreamingOptions", kVersion};

    // 8 << 20 is 8 * 1048576 = 8388608. The shift is done in int and widened afterwards, so for
    // 2048 << 20 and more the left number has to be 64 bits wide itself.
    uint64_t SegmentSize = 8 << 20;
    // 16777216, room for two segments of the default size. The two are independent fields, so
    // raising SegmentSize does not raise this one.
    uint64_t MemoryCacheSize = 16 << 20;

    static void VisitFields(auto& record, auto&& field) {
        field("SegmentSize", record.SegmentSize);
        field("MemoryCacheSize", record.MemoryCacheSize);
    }
};

struct MultiplexingOptions {
    static constexpr Serialization::RecordType kType{"ConfigurationManagement::MultiplexingOptions",
                                                     kVersion};

    // Only 16 bits wide, unlike most numbers here, so a visitor has to handle this type too.
    uint16_t StreamsPerDrive = 2;
    // A string of bytes, where the other texts of these records are UTF-16; a visitor needs to
    // take both.
    std::string Token;

    static void VisitFields(auto& record, auto&& field) {
        field("StreamsPerDrive", record.StreamsPerDrive);
        field("Token", record.Token);
    }
};

struct BackupCatalogingConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::BackupCatalogingConfiguration", kVersion};

    bool IsEnabled = false;

    static void VisitFields(auto& record, auto&& field) { field("IsEnabled", record.IsEnabled); }
};

// ---- Restores -------------------------------------------------------------------------------

struct PriorityConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::PriorityConfiguration", kVersion};

    uint32_t Priority = 3;

    static void VisitFields(auto& record, auto&& field) { field("Priority", record.Priority); }
};

struct FileSecurityConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::FileSecurityConfiguration", kVersion};

    // Starts true, so a record in which nothing was set asks for the security settings to be kept.
    bool PreserveSecuritySettings = true;

    static void VisitFields(auto& record, auto&& field) {
        field("PreserveSecuritySettings", record.PreserveSecuritySettings);
    }
};

// Of the flags here only RunBareMetalRestoreTask and IncrementalRollback start true; the others
// have to be asked for.
struct AdditionalRestoreConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::AdditionalRestoreConfiguration", kVersion};

    bool SetCurrentDateTime = false;
    bool ValidateBackupBefore = false;
    bool CheckFileSystemAfter = false;
    bool ChangeSIDAfter = false;
    bool SilentReboot = false;
    bool RebootAfterOperation = false;
    bool RunBareMetalRestoreTask = true;
    // The visitor gets this record whole, between two flags, and under the member's name instead
    // of that of its type.
    FtpConnectionConfiguration FtpConfiguration;
    bool RestoreMountPointContent = false;
    bool IncrementalRollback = true;

    static void VisitFields(auto& record, auto&& field) {
        field("SetCurrentDateTime", record.SetCurrentDateTime);
        field("ValidateBackupBefore", record.ValidateBackupBefore);
        field("CheckFileSystemAfter", record.CheckFileSystemAfter);
        field("ChangeSIDAfter", record.ChangeSIDAfter);
        field("SilentReboot", record.SilentReboot);
        field("RebootAfterOperation", record.RebootAfterOperation);
        field("RunBareMetalRestoreTask", record.RunBareMetalRestoreTask);
        field("FtpConfiguration", record.FtpConfiguration);
        field("RestoreMountPointContent", record.RestoreMountPointContent);
        field("IncrementalRollback", record.IncrementalRollback);
    }
};

// The defaults are not symmetrical: a record left as it is asks for the machine to be powered off
// before the start, but not to be powered on at the end.
struct VMPowerManagementConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::VMPowerManagementConfiguration", kVersion};

    bool PowerOffBeforeStart = true;
    bool PowerOnAfterFinish = false;

    static void VisitFields(auto& record, auto&& field) {
        field("PowerOffBeforeStart", record.PowerOffBeforeStart);
        field("PowerOnAfterFinish", record.PowerOnAfterFinish);
    }
};

struct DiskRestoreConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::DiskRestoreConfiguration", kVersion};

    bool EnableResizeFromTapes = false;

    static void VisitFields(auto& record, auto&& field) {
        field("EnableResizeFromTapes", record.EnableResizeFromTapes);
    }
};

struct FileRestoreConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::FileRestoreConfiguration", kVersion};

    bool EnablePreloadingForTapes = false;
    // Empty by default, so whoever sets the flag above should set a path as well.
    Common::String PreloadingPathForTapes;

    static void VisitFields(auto& record, auto&& field) {
        field("EnablePreloadingForTapes", record.EnablePreloadingForTapes);
        field("PreloadingPathForTapes", record.PreloadingPathForTapes);
    }
};

struct CommandConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::CommandConfiguration", kVersion};

    // The command, its arguments and the directory are three texts, so nothing has to be taken
    // apart from one command line.
    Common::String Command;
    Common::String CommandArguments;
    Common::String WorkingDirectory;
    bool WaitCommandComplete = true;
    // With the flag above, the default is to wait for the command and not to go on after its
    // error.
    bool ContinueOnCommandError = false;

    static void VisitFields(auto& record, auto&& field) {
        field("Command", record.Command);
        field("CommandArguments", record.CommandArguments);
        field("WorkingDirectory", record.WorkingDirectory);
        field("WaitCommandComplete", record.WaitCommandComplete);
        field("ContinueOnCommandError", record.ContinueOnCommandError);
    }
};

// Commands and the flags for their use are independent. By default UseDefaultCommands is set and
// the other two flags are not, so filling in PreCommands is not enough: UsePreCommands has to be
// set along with it, and the same goes for PostCommands.
struct PrePostCommandConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::PrePostCommandConfiguration", kVersion};

    CommandConfiguration PreCommands;
    bool UseDefaultCommands = true;
    CommandConfiguration PostCommands;
    bool UsePreCommands = false;
    bool UsePostCommands = false;

    static void VisitFields(auto& record, auto&& field) {
        field("PreCommands", record.PreCommands);
        field("UseDefaultCommands", record.UseDefaultCommands);
        field("PostCommands", record.PostCommands);
        field("UsePreCommands", record.UsePreCommands);
        field("UsePostCommands", record.UsePostCommands);
    }
};

// Puts the settings of a restore together from the records above, and has to stand below them
// because members need complete types. It is usable as constructed, since each part brings its own
// defaults. A visitor finds Notification.Email.OutgoingServerPort with 25 and
// Additional.FtpConfiguration.ServerCommandPort with 21 only after descending through two nested
// records.
struct RestoreConfiguration {
    static constexpr Serialization::RecordType kType{
        "ConfigurationManagement::RestoreConfiguration", kVersion};

    EventTraceConfiguration EventTrace;
    NotificationConfiguration Notification;
    PrePostCommandConfiguration PrePostCommands;
    PriorityConfiguration RestorePriority;
    FileSecurityConfiguration FilesSecurity;
    ErrorConfiguration ErrorHandling;
    AdditionalRestoreConfiguration Additional;
    VMPowerManagementConfiguration VMPowerManagement;
    DiskRestoreConfiguration DiskRestore;
    FileRestoreConfiguration FileRestore;

    static void VisitFields(auto& record, auto&& field) {
        field("EventTrace", record.EventTrace);
        field("Notification", record.Notification);
        field("PrePostCommands", record.PrePostCommands);
        field("RestorePriority", record.RestorePriority);
        field("FilesSecurity", record.FilesSecurity);
        field("ErrorHandling", record.ErrorHandling);
        field("Additional", record.Additional);
        field("VMPowerManagement", record.VMPowerManagement);
        field("DiskRestore", record.DiskRestore);
        field("FileRestore", record.FileRestore);
    }
};

// The names of all types of the vocabulary, most of which only other programs of the agent have.
std::span<const char* const> GetTypeNames();

}  // namespace ConfigurationManagement

namespace Connectivity {

// Has the same short name as the logon type in the e-mail settings, so write the namespace where
// both are in sight. Its version is its own and does not follow kVersion.
struct Logon {
    static constexpr Serialization::RecordType kType{"Connectivity::Logon", 0};

    Common::String User;
    Common::String Password;

    static void VisitFields(auto& record, auto&& field) {
        // The third argument marks the field for the visitor, which decides what to do with it. A
        // callable for these records therefore has to accept calls with two and with three
        // arguments, or it does not compile.
        field("User", record.User, Serialization::Obscured{});
        field("Password", record.Password, Serialization::Obscured{});
    }
};

}  // namespace Connectivity

namespace VizOdiziv {

// How an archive is protected, as a client asks an agent to.
struct ArchiveProtectionConfiguration {
    // The table of GetTypeNames has this short name too, but for the type in
    // ConfigurationManagement; the namespace in the string tells the two apart.
    static constexpr Serialization::RecordType kType{"VizOdiziv::ArchiveProtectionConfiguration",
                                                     0};

    // Independent of Algorithm, which is 1 by default even while this is false. The algorithm
    // alone therefore does not say whether a password is to be used.
    bool UsePassword = false;
    Common::String Password;
    uint32_t Algorithm = 1;  // 1, 2, 3: AES with 128, 192, 256 bits; 0 encrypts no files

    static void VisitFields(auto& record, auto&& field) {
        field("UsePassword", record.UsePassword);
        // Only the password carries the mark; the flag and the algorithm are passed as ordinary
        // fields.
        field("Password", record.Password, Serialization::Obscured{});
        field("Algorithm", record.Algorithm);
    }
};

}  // namespace VizOdiziv
