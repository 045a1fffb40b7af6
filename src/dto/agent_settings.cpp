/*
 * Holds a fixed table with the type names of one vocabulary and hands it out as a view. The names
 * lack the namespace that kType puts before them in the header: "TraceConfiguration" here is
 * "ConfigurationManagement::TraceConfiguration" there, so a caller that compares the two has to
 * add or strip the prefix. Nothing is computed or allocated, and each call gives the same array.
 */
#include "dto/agent_settings.h"

namespace ConfigurationManagement {

// The array is static and constant, so the span and its strings stay valid until the program ends,
// and several threads may read them at once. The length of the span comes from the array, so a
// name can be added without changing a count. The names are not in alphabetical order: a lookup
// has to go through them one by one, as a binary search would miss some. Nothing ties the table to
// the header at compile time, so a record added there needs its name entered here by hand. The
// reverse does not hold: TapeDevice, for one, has a name but no record in the header.
std::span<const char* const> GetTypeNames() {
    // clang-format off
    static constexpr const char* names[] = {
        "TraceConfiguration", "SnmpTraceConfiguration", "EventTraceConfiguration",
        "CommonNotifyConfiguration", "RebootSysinfoConfiguration", "ErrorConfiguration",
        "EmailNotifyConfiguration", "NotificationConfiguration",
        "DisasterRecoveryPlanConfiguration", "ArchiveProtectionConfiguration",
        "CompressionLevelConfiguration", "BackupErrorConfiguration", "FileSecurityConfiguration",
        "ArchiveFileSecurityConfiguration", "PriorityConfiguration", "SnapshotStorageConfiguration",
        "LvmSnapshotsConfiguration", "VolumeConfiguration", "IntermediateLocationConfiguration",
        "IncrementalBackupConfiguration", "ArchiveSplittingConfiguration",
        "MediaComponentsConfiguration", "FtpConnectionConfiguration", "EjectingRules",
        "AdditionalBackupConfiguration", "AdditionalRestoreConfiguration",
        "VMPowerManagementConfiguration", "SpeedConfiguration", "CommandConfiguration",
        "PrePostCommandConfiguration", "FileLevelBackupSnapshotConfiguration",
        "SchedulerTaskStartConditions", "SchedulerTaskFailureHandling", "ExclusionsInfo",
        "InitialSeedingConfiguration", "ProxyServerConfiguration",
        "GeneralOnlineBackupConfiguration", "OnlineBackupConfiguration",
        "SimultaneousBackupsConfiguration", "BackupCatalogingConfiguration",
        "ForensicConfiguration", "DiskBackupConfiguration", "VMSnapshotConfiguration",
        "VMBackupConfiguration", "AavbBackupConfiguration", "NoBackupForXDaysAlert",
        "AlertsConfiguration", "TapeDevice", "MultistreamingOptions", "MultiplexingOptions",
        "TapeBackupConfiguration", "SchedulingConfiguration", "TaskExecutionWindowConfiguration",
        "TaskExecutionWindowPreset", "TaskExecutionWindowTimetableItem",
        "TaskExecutionWindowConfigurationEx", "CdpConfiguration", "BackupConfiguration",
        "DiskRestoreConfiguration", "FileRestoreConfiguration", "RestoreConfiguration",
        "BehaviorConfiguration", "ProtectionConfiguration", "RetentionsConfiguration",
        "GeneralProtectionConfiguration", "GeneralConfiguration", "SyncConfiguration",
        "WolProxyConfiguration", "CustomerExperienceConfiguration", "CentralizedConfiguration",
        "MachineManagementConfiguration", "SimultaneousBackupsLimitsConfiguration",
        "ManagedMachineConfiguration", "StorageServerConfiguration", "VeskReportingConfiguration",
        "VeskConfiguration", "ApplianceDeploymentParams", "InstanceBinding",
        "ApplianceBindingParams", "ApplianceDeploymentConfiguration",
        "ApplianceBindingConfiguration", "VMwareEsxConfiguration", "VMwareEsxRegistry",
        "VMCentralizedConfiguration", "VMConfiguration", "HciConfiguration", "HciRegistry",
        "HciVmConfiguration", "ScaleConfiguration", "ScaleRegistry", "ScaleVmConfiguration",
        "OVirtConfiguration", "OVirtRegistry", "OVirtVmConfiguration", "VeilConfiguration",
        "VeilRegistry", "VeilVmConfiguration", "RetentionLimit", "NoCleanupRetentionRules",
        "SimpleCleanupRetentionRules", "GfsRetentionRules", "RetentionRulesConfiguration",
        "AcceptedAlertsCleanup", "InactiveAlertsAcceptance", "AlertCleanupRules",
        "ImmediateAlertsNotification", "AlertsReportNotification", "AlertEmailNotification",
        "AlertTimeBasedOption", "AlertConfiguration", "InactivitySettings",
        "ReplicationConfiguration", "DiskManagementConfiguration", "AaibConfiguration",
        "ConfigurationSavedEventData", "ActivityRetentionConfiguration", "CatalogConfiguration"};
    // clang-format on
    return names;
}

}  // namespace ConfigurationManagement
